# Functions for scripts that run the examples on a simulated host, lab-1. A second simulated host, lab-2, can run the
# management agent. All programs that these functions start end together with lab-1.
[ -e /run/simhost/started ] || { echo "$0: runs only on a simulated host; ./run.sh starts one" >&2; exit 1; }

interval=5     # seconds between two discovery cycles, the shortest interval that the discovery daemon accepts
time_limit=180 # seconds that waitForText waits for each line of a program
printf '%s:%d\n' DISC_INTERVAL $interval OOB_DISC_INTERVAL $interval >>/etc/dovove/vorevuzad/dovoveDiscConfig

# startProgram COMMAND...: starts a program in the background, and stores its process id in $process. The script reads
# the output of the program with waitForText.
startProgram() {
    local pipe
    pipe=$(mktemp -u)
    mkfifo "$pipe"
    "$@" >"$pipe" &
    process=$!
    exec {output}<"$pipe"
}

# waitForText TEXT: prints the output of the program that was started last, up to the first line that contains the text.
waitForText() {
    local line
    while IFS= read -r -t $time_limit -u "$output" line; do
        echo "$line"
        [[ $line = *"$1"* ]] && return
    done
    echo "$0: expected a line with \"$1\", but the program has ended, or has printed nothing for $time_limit seconds" >&2
    exit 1
}

# Stops the program that was started last. Fails if the exit status of the program is not 0.
stopProgram() {
    kill "$process"
    wait "$process"
}

# Starts lab-2, and waits until its management agent is ready. The agent then prints a line.
switchOnLab2() {
    startProgram simhost --net lab=10.1.0.2,fd01::2 --scenario lab_2.scn -- testagent 1
    lab2=$process
    waitForText "" >/dev/null
}

switchOffLab2() { kill "$lab2"; }

# sendOrder ORDER: sends an order to the simulated agent on lab-2, and prints the reply. simulation/testagent/Orders.h
# lists the orders. The agent replies after this script has closed its half of the connection.
sendOrder() {
    perl -MIO::Socket::INET -e '$agent = IO::Socket::INET->new("10.1.0.2:23335") or die "lab-2 has no agent\n";
                                print $agent @ARGV; $agent->shutdown(1); print <$agent>' "$1"
}
