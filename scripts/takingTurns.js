import {
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimes,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const BEAT_MS = 2_000;
const LOOK_MS = 500;
/** A number may have passed from a process that was killed to another program, which does not touch the file. */
const SILENT_LOOKS = 60;

/** One process at a time does the work; others wait here for their turn. */
export async function takingTurns(file, work) {
  mkdirSync(path.dirname(file), { recursive: true });
  let isTold = false;
  let lastBeat;
  let silentLooks = 0;
  while (!create(file)) {
    const { holder, beat } = look(file);
    silentLooks = beat === lastBeat ? silentLooks + 1 : 0;
    lastBeat = beat;
    if (hasEnded(holder) || silentLooks > SILENT_LOOKS) {
      removeLeft(file, holder);
      continue;
    }
    if (!isTold) console.log('Another start is setting Tavrin up. Waiting for it ...');
    isTold = true;
    await sleep(LOOK_MS);
  }
  const beating = setInterval(() => {
    utimes(file, new Date(), new Date(), () => {});
  }, BEAT_MS);
  try {
    return await work();
  } finally {
    clearInterval(beating);
    rmSync(file, { force: true });
  }
}

function create(file) {
  try {
    writeFileSync(file, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (error.code === 'EEXIST') return false;
    throw error;
  }
}

/** Others may have removed it already, and one of them have begun: that turn is given back. */
function removeLeft(file, holder) {
  const taken = `${file}.${process.pid}`;
  try {
    renameSync(file, taken);
    if (Number(readFileSync(taken, 'utf8')) !== holder) linkSync(taken, file);
  } catch (error) {
    if (error.code !== 'ENOENT' && error.code !== 'EEXIST') throw error;
  } finally {
    rmSync(taken, { force: true });
  }
}

/** A file that has no number yet, or has just gone, tells of nobody who has ended. */
function look(file) {
  try {
    return { holder: Number(readFileSync(file, 'utf8')), beat: statSync(file).mtimeMs };
  } catch {
    return { holder: 0 };
  }
}

export function hasEnded(pid) {
  try {
    return pid > 0 && !process.kill(pid, 0);
  } catch (error) {
    return error.code === 'ESRCH';
  }
}
