import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** Sources load in two thirds of the time by the tests' own way of finding them. */
const fromSources = (program: string) => ['--import', './tests/support/setupLoading.js', program];

const programs = {
  /** As the owner starts it. */
  'npm start': ['scripts/tavrin.js', 'start'],
  /** The main process alone. */
  main: ['dist/main/main.js'],
  /** The same with an owner who adds workspaces without a rest, and prints the name of each. */
  busy: fromSources('tests/support/busyTavrin.ts'),
  /** The same with an owner who closes the window as soon as it is there. */
  closing: fromSources('tests/support/closingTavrin.ts'),
};

interface TavrinProcess {
  /** Resolves once its output holds the text. */
  prints(text: string): Promise<void>;
  kill(signal: NodeJS.Signals): void;
  /** Its exit code, or the signal that ended it, and what stands on the owner's terminal. */
  ended: Promise<{ end: number | string; stdout: string; stderr: string }>;
}

/** Tavrin in a process of its own on a data folder, to be ended in every way there is. */
export function startProcess(
  program: keyof typeof programs,
  dataDir: string,
  { env = {}, args = [] }: { env?: Record<string, string>; args?: string[] } = {},
): TavrinProcess {
  const child = spawn(process.execPath, [...programs[program], ...args], {
    cwd: fileURLToPath(new URL('../..', import.meta.url)),
    env: { ...process.env, TAVRIN_BROWSER: '/usr/bin/chromium', ...env, TAVRIN_USER_DATA: dataDir },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let stdout = '';
  let stderr = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => (stdout += text));
  child.stderr.setEncoding('utf8').on('data', (text: string) => (stderr += text));
  const ended = once(child, 'close').then(([code, signal]) => ({
    end: (code ?? signal) as number | string,
    stdout,
    stderr,
  }));
  return {
    async prints(text) {
      while (!stdout.includes(text)) {
        const isOver = await Promise.race([
          once(child.stdout, 'data').then(() => false),
          ended.then(() => true),
        ]);
        if (isOver) throw new Error(`It ended without "${text}": ${stdout}${stderr}`);
      }
    },
    kill: (signal) => void child.kill(signal),
    ended,
  };
}

/** The commands of all processes that were started for a data folder; none where the system does not tell. */
export function processesOf(dataDir: string): string[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const [environment, command] = ['environ', 'cmdline'].map((file) =>
          readFileSync(`/proc/${pid}/${file}`, 'utf8'),
        ) as [string, string];
        return environment.includes(`TAVRIN_USER_DATA=${dataDir}\0`) ? [command.replaceAll('\0', ' ')] : [];
      } catch {
        // It has ended meanwhile, or belongs to somebody else.
        return [];
      }
    });
}
