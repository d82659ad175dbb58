/**
 * Loaded before a bundled server on Windows. The server runs without a console, so each program that it
 * starts, such as the one that opens a sign-in page, would flash one of its own.
 */
import childProcess from 'node:child_process';
import { syncBuiltinESMExports } from 'node:module';

const { spawn } = childProcess;

function spawnHidden(command: string, ...rest: unknown[]) {
  const options = rest.find((value) => typeof value === 'object' && value !== null && !Array.isArray(value));
  const others = rest.filter((value) => value !== options);
  return Reflect.apply(spawn, childProcess, [
    command,
    ...others,
    { windowsHide: true, ...(options as object | undefined) },
  ]);
}

childProcess.spawn = spawnHidden as typeof spawn;
syncBuiltinESMExports();
