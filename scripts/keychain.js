import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { findOnPath, installCommand, installSystemPackages } from './programs.js';
import { nothingStarted } from './project.js';

/**
 * Where Tavrin's master key can be kept: on a Linux machine without a keychain of its own (a server, a
 * container) this starts one for Tavrin alone. Gives the environment for what follows, and its end.
 */
export async function openKeychain(userDataDir) {
  if (process.platform !== 'linux') return nothingStarted;
  const folder = path.join(userDataDir, 'keychain');
  const choice = path.join(folder, 'kind');
  // The first choice stays: secrets of one keychain cannot be read with the key from another.
  const chosen = existsSync(choice) ? readFileSync(choice, 'utf8') : undefined;
  const hasSystemKeychain = chosen !== 'own' && (await findSystemKeychain());
  if (hasSystemKeychain) {
    if (!chosen) remember('system');
    return nothingStarted;
  }
  if (chosen === 'system') {
    console.log(
      "Tavrin's secrets are in your desktop's keychain, which does not run here. Start Tavrin from the desktop to use them.",
    );
    return nothingStarted;
  }
  if (!(await ensureKeychainTools())) return nothingStarted;
  if (!chosen) {
    remember('own');
    console.log(`No keychain runs here, so Tavrin keeps its secrets in one of its own, in ${folder}.`);
  }
  return startOwnKeychain(folder);

  function remember(kind) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(choice, kind);
  }
}

export async function ensureKeychainTools() {
  const isThere = () => Boolean(findOnPath('dbus-daemon') && findOnPath('gnome-keyring-daemon'));
  if (process.platform !== 'linux' || isThere()) return true;
  if ((await installSystemPackages(['dbus', 'gnome-keyring'], 'a keychain')) && isThere()) return true;
  const command = installCommand(['dbus', 'gnome-keyring']) ?? 'the packages dbus and gnome-keyring';
  console.log(
    `No keychain runs here, so Tavrin cannot store passwords and keys. Install one and start Tavrin again: ${command}`,
  );
  return false;
}

/** Whether this session has a secret service, or will start one when it is first asked. */
async function findSystemKeychain() {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR, DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (!DBUS_SESSION_BUS_ADDRESS && !(XDG_RUNTIME_DIR && existsSync(path.join(XDG_RUNTIME_DIR, 'bus'))))
    return false;
  const isDesktop = Boolean(DISPLAY || WAYLAND_DISPLAY);
  if (!findOnPath('dbus-send')) return isDesktop;
  // Elsewhere than on a desktop nobody could answer a keychain that asks for its password.
  const questions = [askBus('ListNames'), ...(isDesktop ? [askBus('ListActivatableNames')] : [])];
  return (await Promise.all(questions)).some((names) => names.includes('org.freedesktop.secrets'));
}

async function askBus(member) {
  const target = ['--dest=org.freedesktop.DBus', '/org/freedesktop/DBus', `org.freedesktop.DBus.${member}`];
  const child = spawn('dbus-send', ['--session', '--print-reply', ...target], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  return read(child.stdout);
}

/**
 * A message bus that starts the keyring when the first program asks for it, and takes it along when it
 * ends. The keyring's file and the password that opens it lie in the folder given.
 */
export async function startOwnKeychain(folder) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const password = path.join(folder, 'password');
  // A full disk leaves an empty file, which must not become the password.
  if (existsSync(password) && readFileSync(password, 'utf8') === '') rmSync(password);
  if (!existsSync(password))
    writeFileSync(password, randomBytes(32).toString('hex'), { mode: 0o600, flag: 'wx' });

  // Short, because the path of a socket may only have about a hundred characters.
  const runtime = mkdtempSync(path.join(tmpdir(), 'tavrin-'));
  const program = path.join(runtime, 'keyring');
  writeFileSync(
    program,
    `exec gnome-keyring-daemon --foreground --components=secrets --control-directory=${runtime} --unlock < ${quote(password)}\n`,
  );
  writeFileSync(
    path.join(runtime, 'org.freedesktop.secrets.service'),
    `[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/sh "${program}"\n`,
  );
  const config = path.join(runtime, 'bus.conf');
  writeFileSync(config, busConfig(runtime));

  const daemon = [
    findOnPath('dbus-daemon'),
    `--config-file=${config}`,
    '--nofork',
    '--nopidfile',
    '--print-address',
  ];
  // Ended by the system too, should this process be killed.
  const guard = findOnPath('setpriv');
  const [command, ...args] = guard ? [guard, '--pdeathsig', 'TERM', ...daemon] : daemon;
  const bus = spawn(command, args, {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...process.env, XDG_DATA_HOME: folder },
    // Not in the terminal's group: Ctrl+C must leave it to the program that is still storing something.
    detached: true,
  });
  const ended = new Promise((resolve) => bus.once('exit', resolve).once('error', resolve));
  const address = await Promise.race([firstLine(bus.stdout), ended.then(() => '')]);
  if (!address) {
    console.log('The keychain for Tavrin could not be started, so it cannot store passwords and keys.');
  }
  bus.unref();
  bus.stdout.destroy();
  return {
    env: address ? { DBUS_SESSION_BUS_ADDRESS: address } : {},
    async close() {
      bus.ref();
      bus.kill();
      await ended;
      // The keyring ends a moment after its bus and clears up in the same folder.
      rmSync(runtime, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

const quote = (text) => `'${text.replace(/'/g, String.raw`'\''`)}'`;

const busConfig = (runtime) => `<busconfig>
  <type>session</type>
  <listen>unix:path=${runtime}/bus</listen>
  <servicedir>${runtime}</servicedir>
  <policy context="default">
    <allow send_destination="*"/>
    <allow receive_sender="*"/>
    <allow own="*"/>
  </policy>
</busconfig>
`;

function firstLine(stream) {
  return new Promise((resolve) => stream.once('data', (chunk) => resolve(String(chunk).trim())));
}

async function read(stream) {
  let text = '';
  for await (const chunk of stream) text += chunk;
  return text;
}
