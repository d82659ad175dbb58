import { stripVTControlCharacters, styleText } from 'node:util';

export interface LogStream {
  /** Takes complete JSON lines. */
  write(lines: string): unknown;
}

/** It writes the JSON lines as they are. */
export function createConsoleStream(): LogStream {
  // Without a listener the process would end when the terminal behind it does.
  process.stdout.on('error', () => {});
  return { write: (line) => process.stdout.write(line) };
}

const COLOURS = { debug: 'gray', info: 'green', warn: 'yellow', error: 'red' } as const;

/** For people who work on Tavrin: time, level, module, message, and the fields below a fault. */
export function createReadableConsoleStream(): LogStream {
  const raw = createConsoleStream();
  return { write: (line) => raw.write(readableLine(line)) };
}

export function readableLine(line: string): string {
  const { level, time, pid: _pid, hostname: _hostname, module, msg, err, ...fields } = JSON.parse(line);
  const colour = COLOURS[level as keyof typeof COLOURS] ?? 'white';
  const rest = Object.keys(fields).length > 0 ? styleText('gray', ` ${JSON.stringify(fields)}`) : '';
  const stack = err ? `\n${err.stack ?? JSON.stringify(err)}` : '';
  const text = `${String(time).slice(11, 23)} ${styleText(colour, String(level).padEnd(5))} ${module}: ${msg ?? ''}`;
  return `${process.stdout.isTTY ? text + rest : stripVTControlCharacters(text + rest)}${stack}\n`;
}
