# For scripts that run the examples on a simulated host, lab-1, beside a second one. Everything that they start ends
# with the host.
[ -e /run/simhost/started ] || { echo "$0: only for a simulated host, which ./run.sh starts" >&2; exit 1; }

interval=5   # seconds between the cycles of discovery, the shortest that it takes
patience=180 # seconds; it only ends the wait for what never comes
printf '%s:%d\n' DISC_INTERVAL $interval OOB_DISC_INTERVAL $interval >>/etc/dovove/vorevuzad/dovoveDiscConfig

# follow COMMAND...: starts it beside the script, as the process $followed. await reads what it prints.
follow() {
    local pipe
    pipe=$(mktemp -u)
    mkfifo "$pipe"
    "$@" >"$pipe" &
    followed=$!
    exec {output}<"$pipe"
}

# await TEXT: shows what the followed program prints, up to the line with the text.
await() {
    local line
    while IFS= read -r -t $patience -u "$output" line; do
        echo "$line"
        [[ $line = *"$1"* ]] && return
    done
    echo "$0: nobody tells \"$1\"" >&2
    exit 1
}

# Fails unless the followed program ends well.
interrupt() {
    kill "$followed"
    wait "$followed"
}

# Its management agent says when it is ready.
switchOnLab2() {
    follow simhost --net lab=10.1.0.2,fd01::2 --scenario lab_2.scn -- testagent 1
    lab2=$followed
    await "" >/dev/null
}

switchOffLab2() { kill "$lab2"; }

# tellAgent ORDER: see simulation/testagent/Orders.h. Prints the answer, which comes once our half of the connection is shut.
tellAgent() {
    perl -MIO::Socket::INET -e '$agent = IO::Socket::INET->new("10.1.0.2:23335") or die "no agent\n";
                                print $agent @ARGV; $agent->shutdown(1); print <$agent>' "$1"
}
