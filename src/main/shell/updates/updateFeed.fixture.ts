/*
 * Provides the update tests with a small application, its package and a signed feed on a local
 * HTTP server. `startFeed` packs a version, signs its manifest with a fresh key and serves both,
 * with ranges and stalled transfers. The server reads the returned object at each request, so a
 * test can change the manifest, the content or the stall point while it runs. Folders and server
 * go when the test finishes, so these helpers have to be called within one.
 */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { Manifest } from './readManifest.ts';

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-updates-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Writes a folder that looks like the application's. */
export function writeApplication(folder: string, version: string): string {
  const files = {
    'package.json': JSON.stringify({ version }),
    'scripts/tavrin.js': `export const started = '${version}';`,
    'scripts/packages.js': `import { writeFileSync } from 'node:fs';
      export const ensurePackages = () => writeFileSync('installed', 'packages');`,
    'scripts/builds.js': `import { renameSync } from 'node:fs';
      export const ensureBuilds = (...names) => renameSync('installed', names.join(' and '));`,
    // Large enough to be cut off in the middle, whatever the compression.
    'data.bin': Buffer.from(Array.from({ length: 300_000 }, (_, index) => (index * index * 31) >> 7)),
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return folder;
}

export function packApplication(version: string): Buffer {
  const folder = writeApplication(temporaryFolder(), version);
  // The archive lies in a second folder, so that tar does not pack its own output.
  const archive = join(temporaryFolder(), 'package.tar.gz');
  execFileSync('tar', ['-czf', archive, '-C', folder, '.']);
  return readFileSync(archive);
}

/** A feed on this computer that publishes one version and remembers what it was asked for. */
export async function startFeed(version: string, content = packApplication(version)) {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  const sha512 = createHash('sha512').update(content).digest('hex');
  const details = { version, file: `tavrin-${version}.tar.gz`, size: content.length, sha512 };
  // The signature covers the values in the order in which `details` lists them, which must stay
  // the order that `readManifest` verifies: version, file, size, sha512.
  const signature = sign(null, Buffer.from(JSON.stringify(Object.values(details))), privateKey);
  const feed = {
    manifest: { ...details, signature: signature.toString('base64') } satisfies Manifest,
    content,
    /** Sends no more than this of a package and leaves the connection waiting. */
    stallsAfter: Infinity,
    requests: [] as string[],
  };
  const server = createServer(({ url = '', headers }, response) => {
    // A resumed download is remembered as `/tavrin-1.2.0.tar.gz bytes=1000-`, a full one by its
    // path alone.
    feed.requests.push([url, headers.range].filter(Boolean).join(' '));
    if (url === '/latest.json') return void response.end(JSON.stringify(feed.manifest));
    if (url !== `/${feed.manifest.file}`) return void response.writeHead(404).end();
    const from = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0);
    const range = `bytes ${from}-${feed.content.length - 1}/${feed.content.length}`;
    response.writeHead(from > 0 ? 206 : 200, from > 0 ? { 'content-range': range } : {});
    // The stall point is a position in the package, not a count: from 1000 with a stall at 5000,
    // 4000 bytes are sent. `Infinity` sends all the rest.
    response.write(feed.content.subarray(from, feed.stallsAfter));
    if (feed.stallsAfter >= feed.content.length) response.end();
  });
  // Port 0 lets the system choose a free one, which is read from the server afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    // Closing the server only refuses new connections; a stalled download would otherwise stay
    // open.
    server.closeAllConnections();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  // Extends the same object that the server reads; a copy would cut it off from a test's later
  // changes.
  return Object.assign(feed, {
    source: { url: new URL(`${address}/`), publicKey: key },
    env: { TAVRIN_UPDATE_FEED: address, TAVRIN_UPDATE_KEY: key },
  });
}
