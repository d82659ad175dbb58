import { createRequire } from 'node:module';
import path from 'node:path';
import { exitCode, inProject, spawnNode } from '../project.js';

const checks = [
  { name: 'types', command: ['typescript', 'tsc', '-p', '.'] },
  { name: 'types of what both sides share', command: ['typescript', 'tsc', '-p', 'src/shared'] },
  { name: 'lint', command: ['oxlint', 'oxlint'] },
  { name: 'format', command: ['oxfmt', 'oxfmt', '--check'] },
  { name: 'unused code and packages', command: ['knip', 'knip'] },
];

/** Runs every check at once and shows each one's findings under its name. */
export async function run() {
  const codes = await Promise.all(checks.map(runCheck));
  return codes.some((code) => code !== 0) ? 1 : 0;
}

async function runCheck({ name, command: [packageName, program, ...args] }) {
  const child = spawnNode([programFile(packageName, program), ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => (output += chunk));
  const code = await exitCode(child);
  console.log(code === 0 ? `ok      ${name}` : `FAILED  ${name}\n${output.trimEnd()}\n`);
  return code;
}

/** The script behind a package's command, so that no shell is needed on any system. */
function programFile(packageName, program) {
  const folder = inProject('node_modules', packageName);
  const { bin } = createRequire(import.meta.url)(path.join(folder, 'package.json'));
  return path.join(folder, typeof bin === 'string' ? bin : bin[program]);
}
