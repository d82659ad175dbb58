import { createInterface } from 'node:readline';
import { exitCode, spawnNode } from './project.js';
import { SetupError } from './setupError.js';

/**
 * Starts a program that serves while another runs. One line of its output is a JSON object of
 * environment variables for that other one; what else it prints is passed on.
 */
export async function startHelper(program) {
  const child = spawnNode([program], { stdio: ['ignore', 'pipe', 'inherit'] });
  const ended = exitCode(child);
  const lines = createInterface({ input: child.stdout });
  const env = await new Promise((resolve, reject) => {
    lines.on('line', (line) => {
      if (line.startsWith('{')) resolve(JSON.parse(line));
      else console.log(line);
    });
    lines.once('close', () => reject(new SetupError(`${program} ended before it was ready.`)));
  }).catch((error) => {
    child.kill();
    throw error;
  });
  return {
    env,
    async close() {
      child.kill();
      await ended;
    },
  };
}
