import { spawn } from 'node:child_process';
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import path from 'node:path';
import { withProgress } from './progress.js';
import { exitCode } from './project.js';

export function isProgram(file) {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

/** The path of a program that the shell would find by this name. */
export function findOnPath(name, env = process.env) {
  const folders = (env.PATH ?? env.Path ?? '').split(path.delimiter).filter(Boolean);
  const fileName = process.platform === 'win32' ? `${name}.exe` : name;
  return folders.map((folder) => path.join(folder, fileName)).find(isProgram);
}

const INSTALLERS = { apt: 'apt install', dnf: 'dnf install', zypper: 'zypper install', pacman: 'pacman -S' };

/** What the person can type to get packages of the system; nothing where that is not known. */
export function installCommand(names) {
  const installer = Object.keys(INSTALLERS).find((name) => findOnPath(name));
  return installer && `sudo ${INSTALLERS[installer]} ${names.join(' ')}`;
}

/** Installs packages of the system where that needs nobody's password: as root on Debian and its kin. */
export async function installSystemPackages(names, what) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return false;
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const aptGet = async (...args) =>
    (await exitCode(spawn('apt-get', ['-qq', ...args], { stdio: 'ignore', env }))) === 0;
  const install = () => aptGet('install', '-y', '--no-install-recommends', ...names);
  // A fresh container knows no packages until its lists are fetched.
  return withProgress(
    `Installing ${what}`,
    async () => (await install()) || ((await aptGet('update')) && install()),
  );
}
