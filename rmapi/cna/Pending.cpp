// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
