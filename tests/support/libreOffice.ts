/**
 * LibreOffice as the outside judge of office files. A conversion costs seconds: make few, and hand over
 * several files at once. It opens almost anything without complaint, so look at what comes out.
 */
import { execFile } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { test } from 'vitest';

const run = promisify(execFile);
const CONVERSION_TIMEOUT_MS = 180_000;

/**
 * A profile that a newer LibreOffice has used before. On the first start of each version it draws test pictures, for
 * longer than all the rest takes, and without a window it never notes that it has.
 */
const USED_PROFILE = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
  <item oor:path="/org.openoffice.Setup/Product">
    <prop oor:name="ooSetupLastVersion" oor:op="fuse"><value>9999.0</value></prop>
  </item>
</oor:items>`;

const isInstalled = (program: string) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));

/** A test that says that it is skipped where the judge is missing. */
export function testWithLibreOffice(name: string, body: () => Promise<void>): void {
  test(name, { timeout: 2 * CONVERSION_TIMEOUT_MS }, async ({ skip }) => {
    skip(!['soffice', 'pdftotext'].every(isInstalled), 'LibreOffice or poppler-utils is not installed');
    await body();
  });
}

async function inFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-office-'));
  try {
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Converts files, given by name, to a format such as "pdf", "xlsx" or "docx:MS Word 2007 XML"; answers in the
 * same order. Formulas without a stored result are computed on the way.
 */
export function convertWithLibreOffice(
  files: Record<string, Uint8Array | string>,
  format: string,
): Promise<Buffer[]> {
  return inFolder(async (folder) => {
    for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
    const names = Object.keys(files);
    // A profile of its own, or a second conversion would be handed to the first one's process.
    const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile')).href}`;
    mkdirSync(join(folder, 'profile/user'), { recursive: true });
    writeFileSync(join(folder, 'profile/user/registrymodifications.xcu'), USED_PROFILE);
    await run('soffice', [profile, '--headless', '--convert-to', format, '--outdir', 'out', ...names], {
      cwd: folder,
      timeout: CONVERSION_TIMEOUT_MS,
    });
    return names.map((name) => {
      const converted = join(folder, 'out', `${parse(name).name}.${format.split(':')[0]}`);
      if (!existsSync(converted)) throw new Error(`LibreOffice could not convert ${name}`);
      return readFileSync(converted);
    });
  });
}

/** The text of a PDF as it stands on the pages, which form feeds separate. */
export function printedText(pdf: Uint8Array): Promise<string> {
  return inFolder(async (folder) => {
    writeFileSync(join(folder, 'printed.pdf'), pdf);
    return (await run('pdftotext', ['-layout', 'printed.pdf', '-'], { cwd: folder })).stdout;
  });
}

/** Each page of a PDF as a grey picture. Both coordinates are fractions of the page's width; 0 is black, 255 white. */
export function printedPages(pdf: Uint8Array): Promise<{ brightness(x: number, y: number): number }[]> {
  return inFolder(async (folder) => {
    writeFileSync(join(folder, 'printed.pdf'), pdf);
    await run('pdftoppm', ['-gray', '-r', '96', 'printed.pdf', 'page'], { cwd: folder });
    const names = readdirSync(folder).filter((name) => name.endsWith('.pgm'));
    return names.toSorted().map((name) => {
      const bytes = readFileSync(join(folder, name));
      const [header = '', width] = /^P5\s(\d+)\s\d+\s255\s/.exec(bytes.toString('latin1', 0, 40)) ?? [];
      const pixel = (fraction: number) => Math.round(fraction * Number(width));
      return { brightness: (x, y) => bytes.readUInt8(header.length + pixel(y) * Number(width) + pixel(x)) };
    });
  });
}
