/** Starts the gateway, and tells the benchmark how much CPU time it has used. */
import '../../server/main';

process.on('message', () => process.send?.(process.cpuUsage()));
