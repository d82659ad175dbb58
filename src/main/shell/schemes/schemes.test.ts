import { mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { documentFiles, htmlPreviews, type DocumentFiles } from '#main/contracts/documents.ts';
import { provide } from '#main/contracts/service.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { attachmentResponse, managedFileResponse, previewResponse } from './handlers.ts';
import { pageResponse } from './pageResponse.ts';

useDataFolder();

let root: string;

function provideFiles(files: DocumentFiles): void {
  onTestFinished(provide(documentFiles, files));
}

beforeEach(() => {
  mkdirSync(getAppConfig().userDataDir, { recursive: true });
  root = realpathSync(getAppConfig().userDataDir);
  for (const folder of ['files', 'files-old', 'elsewhere']) mkdirSync(join(root, folder));
  writeFileSync(join(root, 'files/größe 100%.txt'), 'inside');
  for (const outside of ['files-old/a.txt', 'elsewhere/a.txt']) writeFileSync(join(root, outside), 'secret');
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
  const url = `tavrin-file://${encodeURI(`${root}/${path}`)}`;
  const response = await managedFileResponse(url);
  expect([response.status, await response.text()]).toEqual([status, body]);
  expect((await managedFileResponse(`${url}%`)).status).toBe(400);
});

it('serves an attachment as it is stored, and nothing under another address', async () => {
  const stored = { mimeType: 'image/png', bytes: new Uint8Array([0, 255]), byteSize: 2 };
  provideFiles({
    parseAttachmentUrl: (url) => (url.endsWith('/') ? null : { artifactId: 'd', key: url.slice(-1) }),
    getAttachment: (_document, key) => {
      if (key === 'x') throw new Error('The disk is gone');
      return key === 'a' ? stored : null;
    },
  });
  const found = attachmentResponse('tavrin-attachment://d/a');
  expect(found.headers.get('Content-Type')).toBe('image/png');
  expect(new Uint8Array(await found.arrayBuffer())).toEqual(stored.bytes);
  const statuses = ['d/b', 'd/', 'd/x'].map(
    (path) => attachmentResponse(`tavrin-attachment://${path}`).status,
  );
  expect(statuses).toEqual([404, 400, 500]);
});

it('serves a preview under its own policy until it is released', async () => {
  const stored = new Map([['token', '<p>Hi']]);
  onTestFinished(
    provide(htmlPreviews, {
      contentSecurityPolicy: "default-src 'none'",
      previewTokenFromUrl: (url) => url.split('/').at(-1) || null,
      readPreview: (token) => stored.get(token) ?? null,
    }),
  );
  const response = previewResponse('tavrin-preview://preview/token');
  expect(response.headers.get('Content-Security-Policy')).toBe("default-src 'none'");
  expect(await response.text()).toBe('<p>Hi');
  stored.clear();
  expect(previewResponse('tavrin-preview://preview/token').status).toBe(404);
  expect(previewResponse('tavrin-preview://preview/').status).toBe(404);
});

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
  expect(await response.text()).toBe(body);
});
