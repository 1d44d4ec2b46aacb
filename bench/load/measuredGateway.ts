/** The gateway as a host runs it, which also tells the benchmark what it used. */
import '../../server/main';

process.on('message', () => process.send?.(process.cpuUsage()));
