import { access, constants, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, join, resolve } from 'node:path';
import { buildStdioEnv } from './stdioEnv.ts';

const HINTS: Readonly<Record<string, string>> = {
  uvx: 'Please install uv first: on a Mac with "brew install uv", elsewhere as https://docs.astral.sh/uv/ says.',
  npx: 'Please install Node.js first, from https://nodejs.org/.',
};

/** Whether it is on the PATH that a server will get. */
export const commandExists = async (command: string): Promise<boolean> =>
  (await findCommand(command, buildStdioEnv())) !== null;

/** Fails with what to install when a server's command is missing. */
export async function assertCommandExists(command: string): Promise<void> {
  if (await commandExists(command)) return;
  const hint = HINTS[command] ?? `Please install "${command}" and try again.`;
  throw new Error(`"${command}" is not installed or not on your PATH. ${hint}`);
}

/** The file behind a command, whatever links lead to it; the command itself when there is none. */
export async function programBehind(command: string, env: Record<string, string>): Promise<string> {
  const file = await findCommand(command, env);
  return file ? realpath(file) : command;
}

/** Looks where the system itself would, without starting a process for it. */
async function findCommand(command: string, env: Record<string, string>): Promise<string | null> {
  if (!command) return null;
  const isWindows = process.platform === 'win32';
  const isPath = isAbsolute(command) || command.includes('/') || (isWindows && command.includes('\\'));
  const path = (isWindows ? Object.entries(env).find(([name]) => /^path$/i.test(name))?.[1] : env.PATH) ?? '';
  const folders = isPath ? [''] : path.split(delimiter).filter(Boolean);
  const endings = ['', ...(isWindows ? (env.PATHEXT ?? '.COM;.EXE;.BAT;.CMD').split(';') : [])];
  for (const folder of folders) {
    for (const ending of endings) {
      const file = isPath ? resolve(homedir(), command + ending) : join(folder, command + ending);
      if (await isProgram(file)) return file;
    }
  }
  return null;
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile();
  } catch {
    return false;
  }
}
