/*
 * Tests the responses of the three custom schemes and of the window's page against real files,
 * links and a test database. Before each test a data folder is built with a managed folder, two
 * folders outside it and links in both directions; it is removed afterwards. Successful responses
 * leave their status undefined, which the tests read as 200 or expect as it is.
 */
import { mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { getDb, getSqlite } from '#main/db/index.ts';
import { putAttachment, registerPreview, releasePreview } from '#main/documents/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { attachmentResponse, managedFileResponse, previewResponse } from './handlers.ts';
import { pageResponse } from './pageResponse.ts';

useDataFolder();
useTestDatabase();

let root: string;

beforeEach(() => {
  mkdirSync(getAppConfig().userDataDir, { recursive: true });
  // Links in the folder's own path are resolved first, so that the URLs and links below are built
  // from its real location.
  root = realpathSync(getAppConfig().userDataDir);
  // `files-old` begins with the same letters as `files`, so a check that compared bare prefixes
  // would let it through.
  for (const folder of ['files', 'files-old', 'elsewhere']) mkdirSync(join(root, folder));
  writeFileSync(join(root, 'files/größe 100%.txt'), 'inside');
  for (const outside of ['files-old/a.txt', 'elsewhere/a.txt']) writeFileSync(join(root, outside), 'secret');
  // One link leads out of the managed folder and the other into it. The table below expects 403
  // and 200: what counts is where a link ends, not where it lies.
  symlinkSync(join(root, 'elsewhere/a.txt'), join(root, 'files/out.txt'));
  symlinkSync(join(root, 'files/größe 100%.txt'), join(root, 'elsewhere/in.txt'));
  return () => rmSync(root, { recursive: true });
});

it.each([
  ['files/größe 100%.txt', 200, 'inside'],
  ['elsewhere/in.txt', 200, 'inside'],
  ['files/out.txt', 403, 'Forbidden'],
  ['files/../elsewhere/a.txt', 403, 'Forbidden'],
  ['files-old/a.txt', 403, 'Forbidden'],
  ['files/missing.txt', 404, 'Not Found'],
  ['files', 404, 'Not Found'],
])('answers a request for the file %s with %d', async (path, status, body) => {
  // `encodeURI` keeps the slashes and the `..`, but turns the percent sign of `100%.txt` into
  // `%25`, which the handler has to decode again.
  const url = `tavrin-file://${encodeURI(`${root}/${path}`)}`;
  const response = await managedFileResponse(url);
  expect([response.status ?? 200, String(response.body)]).toEqual([status, body]);
  // The added percent sign cannot be decoded, so each row gets 400 whatever its path.
  expect((await managedFileResponse(`${url}%`)).status).toBe(400);
});

it('serves an attachment as it is stored, and nothing under another address', async () => {
  const stored = { artifactId: 'd 1', key: 'a/ü', mimeType: 'image/png', bytes: new Uint8Array([0, 255]) };
  // The same address is stored twice, and the bytes expected below are those of the second call.
  putAttachment(getDb(), { ...stored, bytes: new Uint8Array([1]) });
  putAttachment(getDb(), stored);
  const found = attachmentResponse('tavrin-attachment://d%201/a%2F%C3%BC');
  expect(found.headers).toMatchObject({ 'Content-Type': 'image/png' });
  expect(new Uint8Array(found.body as Uint8Array)).toEqual(stored.bytes);
  const status = (path: string) => attachmentResponse(`tavrin-attachment://${path}`).status;
  // Another key or another document gives 404; an empty key or a broken escape is no valid address
  // and gives 400.
  expect(['d%201/b', 'e/a%2F%C3%BC', 'd%201/', 'd%201/%'].map(status)).toEqual([404, 404, 400, 400]);
  // This comes last, because every lookup after it fails.
  getSqlite().exec('DROP TABLE artifact_attachments');
  expect(status('d/x')).toBe(500);
});

it('serves a preview under its own policy until it is released', async () => {
  const { token, url } = registerPreview('<p>Hi');
  // The same HTML registered twice gets two tokens, so releasing the first leaves the second
  // readable.
  const second = registerPreview('<p>Hi');
  const response = previewResponse(`${url}#top`);
  expect(response.headers?.['Content-Security-Policy']).toMatch(
    /^default-src 'none'.*sandbox allow-scripts$/,
  );
  expect(response.body).toBe('<p>Hi');
  releasePreview(token);
  const urls = [url, second.url, 'tavrin-preview://preview/'];
  expect(urls.map((address) => previewResponse(address).status)).toEqual([404, undefined, 404]);
});

// `%2F` is no separator to the URL parser, so the `..` survives until the path is decoded, and the
// comparison with the window's folder has to stop it.
it.each([
  ['/', 'page'],
  ['/rooms/7?tab=1', 'page'],
  ['/app.js', 'script'],
  ['/gone.js', 'Not Found'],
  ['/..%2Felsewhere%2Fa.txt', 'Not Found'],
  ['/%', 'Not Found'],
])('answers the request of the page for %s with the %s', async (path, body) => {
  writeFileSync(join(root, 'files/index.html'), 'page');
  writeFileSync(join(root, 'files/app.js'), 'script');
  const response = await pageResponse(`https://app.tavrin.invalid${path}`, join(root, 'files'));
  expect(String(response.body)).toBe(body);
});
