// Loaded into a program that works for a start script: when that is killed, the other would go on for minutes, in the
// way of the next start.
process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'));
process.channel.unref();
