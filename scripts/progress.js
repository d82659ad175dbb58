/** A terminal gets one line that changes; a log gets a new one now and then. */
const EVERY_MS = { terminal: 1_000, log: 5_000 };

/** Says what is being done, and goes on saying so until it is. `detail` tells how far it has come. */
export async function withProgress(what, work, { detail = () => '', output = process.stdout } = {}) {
  const startedAt = Date.now();
  const write = (text) => output.write(output.isTTY ? `\r${text}\u001B[K` : `${text}\n`);
  const report = (state) => {
    const seconds = `${Math.round((Date.now() - startedAt) / 1000)} s`;
    write(`${what} ... ${[state, seconds].filter(Boolean).join(', ')}`);
  };
  write(`${what} ...`);
  const timer = setInterval(() => report(detail()), output.isTTY ? EVERY_MS.terminal : EVERY_MS.log);
  try {
    return await work();
  } finally {
    clearInterval(timer);
    if (output.isTTY) output.write('\n');
  }
}
