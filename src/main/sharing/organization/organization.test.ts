import { randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { signOut, storeTokens } from '#main/connections/account/session.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { provide } from '#main/contracts/service.ts';
import { type artifacts, getDb, getSqlite, timestamp } from '#main/db/index.ts';
import { getAttachment, listArtifacts, putAttachment, requireArtifact } from '#main/documents/index.ts';
import { addAgent, addPlaybook, WORKSPACE as ADAS } from '#main/engine/preparation/preparation.fixture.ts';
import { syncPlaybookTrigger } from '#main/engine/triggers/syncPlaybookTrigger.ts';
import { getFilesDir, insertDocument, writeFileToStorage } from '#main/files/index.ts';
import { wordFile } from '#main/files/office/office.fixture.ts';
import { addKnowledgeDoc, getKnowledgeDoc } from '#main/knowledge/index.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { armOriginsFor } from '#main/models/organization/armOrigins.ts';
import { listPlaybooks } from '#main/runtime/index.ts';
import {
  type MemberId,
  MEMBERS,
  type OrganizationStandIn,
  startOrganization,
} from '#tests/support/standIns/organization.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addItem, organizationStatus, previewAdd, previewShare, removeItem, shareItem } from '../index.ts';
import { SHARED_ITEM_MAX_BYTES } from '../limits.ts';

useTestDatabase();

const BENS = 'bens';
const KEY = `sk-ant-api03-${'Zx9'.repeat(10)}`;
const workflow = { kind: 'workflow', id: 'playbook', workspaceId: ADAS } as const;
const quote = { kind: 'document', id: 'quote' } as const;
const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-organization-'));
let service: OrganizationStandIn;

function signIn(id: MemberId) {
  const { accessToken, refreshToken } = service.tokensOf(id);
  storeTokens(accessToken, refreshToken, MEMBERS[id]);
}

beforeAll(async () => {
  vi.stubEnv('TAVRIN_USER_DATA', dataDir);
  await preloadMarkdownConversion();
});
beforeEach(async () => {
  service = await startOrganization();
  vi.stubEnv('TAVRIN_AUTH_URL', service.url);
  const undo = [provide(keychain, testKeychain()), provide(playbookTriggers, { syncPlaybookTrigger })];
  signIn('ada');
  return () => [service.stop, ...undo].forEach((end) => end());
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(dataDir, { recursive: true });
});

const blocksOf = (...blocks: unknown[]) => JSON.stringify({ schemaVersion: 1, warnings: [], blocks });
const image = (url: string, id = url.slice(-5)) => ({ id, type: 'image', props: { url }, children: [] });
const paragraph = (...texts: string[]) => ({
  id: 'p',
  type: 'paragraph',
  props: {},
  content: texts.map((text, index) => ({ type: 'text', text, styles: { bold: index === 1 } })),
  children: [],
});

function addQuote(fields: Partial<typeof artifacts.$inferInsert>) {
  const times = { createdAt: timestamp(), lastModified: timestamp() };
  insertDocument({
    id: 'quote',
    workspaceId: ADAS,
    name: 'Quote',
    type: 'document',
    contentFormat: 'blocknote',
    ...times,
    ...fields,
  });
}

function forge(changes: object, kind = 'document') {
  const text = { name: 'Offer', type: 'document', folder: null, content: 'Hi', contentFormat: 'markdown' };
  const envelope = { version: 1, ...text, docxMode: null, file: null, attachments: [], ...changes };
  const details = { kind, title: 'Offer', folder: 'General', contentFormat: 'tavrin-document' };
  return service.put('ben', details, Buffer.from(JSON.stringify(envelope))).id;
}

it('brings a document to a colleague with its pictures and its file, and nothing else of this computer', async () => {
  const [file, logo] = [randomBytes(2_000_000), randomBytes(100)];
  const content = blocksOf(
    ...[
      'tavrin-attachment://quote/a.png',
      'tavrin-attachment://quote/gone',
      'tavrin-attachment://secret/b.png',
    ].map((url) => image(url)),
    paragraph('"base64":"" see\nfile:///home/ada/costs.xlsx'),
  );
  const filePath = await writeFileToStorage(file, 'quote', 'docx');
  addQuote({ content, fileFormat: 'docx', docxMode: 'tiptap', filePath, originalName: 'q.docx' });
  for (const key of ['a.png', 'unused.png'])
    putAttachment(getDb(), { artifactId: 'quote', key, mimeType: 'image/png', bytes: logo });

  const shown = (await previewShare(quote))?.document;
  expect(shown?.leftOut).toEqual(['2 images stored outside this document', '1 file on this computer']);
  const { doc } = await shareItem(quote);
  const sent = service.items.get(doc.id)?.content;
  expect(String(sent)).not.toMatch(/home\/ada|unused\.png|secret\/b/);
  expect(shown).toMatchObject({ size: sent?.length, images: 1, file: { size: file.length } });

  signIn('ben');
  expect((await previewAdd(BENS, doc.id)).document).toEqual({ ...shown, leftOut: [] });
  await addItem(BENS, doc.id);
  const copy = requireArtifact((await addItem(BENS, doc.id)).artifactId ?? '');
  expect(copy).toMatchObject({ workspaceId: BENS, name: 'Quote (2)', docxMode: 'tiptap' });
  expect(copy.content).toContain(`tavrin-attachment://${copy.id}/a.png`);
  expect(getAttachment(getDb(), copy.id, 'a.png')?.bytes).toEqual(logo);
  expect(readFileSync(copy.filePath ?? '').equals(file)).toBe(true);
});

it('replaces an earlier share while it can, and adds only the version that was looked at', async () => {
  addAgent('odile', { name: 'Odile' });
  addPlaybook({
    defaultAgentId: 'odile',
    trigger: { type: 'schedule', enabled: true, schedule: '0 9 * * 1' },
  });
  const { doc: first } = await shareItem(workflow);
  expect(armOriginsFor(ADAS, 'signworks', 'ada').get('odile')?.sharedId).toBe(first.id);

  signIn('ben');
  expect(await previewShare(workflow)).toMatchObject({ replaces: false, orgName: 'Signworks' });
  await expect(removeItem(first.id)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  const { rows } = await addItem(BENS, first.id, first.sharedAt);
  expect([...armOriginsFor(BENS, 'signworks', 'ben').keys()]).toEqual(rows?.agentIds);
  expect((await organizationStatus(BENS)).addedHere).toEqual([first.id]);

  signIn('ada');
  service.revokeTokens();
  expect(await shareItem(workflow)).toMatchObject({ replaced: true, doc: { id: first.id } });
  expect((await organizationStatus(BENS)).addedHere).toEqual([]);
  await expect(addItem(BENS, first.id, first.sharedAt)).rejects.toMatchObject({ code: 'CONFLICT' });
  expect(listPlaybooks(BENS)).toMatchObject([{ trigger: { enabled: false } }]);

  service.refusesReplacing = true;
  const second = await shareItem(workflow);
  expect([second.replaced, service.items.size]).toEqual([false, 2]);
  await removeItem(second.doc.id);
  expect((await previewShare(workflow))?.replaces).toBe(false);

  service.enabled = false;
  expect(await previewShare(workflow)).toBeNull();
  await expect(addItem(BENS, first.id)).rejects.toThrow('Your organization changed.');
  signOut();
  expect(await organizationStatus(BENS)).toMatchObject({ signedIn: false, docs: [] });
  await expect(shareItem(workflow)).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
});

it.each([
  ['doc', 'Logins', [KEY]],
  ['doc', KEY, ['Nothing']],
  ['document', 'Logins', [KEY.slice(0, 9), KEY.slice(9)]],
] as const)('keeps a secret in a %s from leaving', async (kind, title, texts) => {
  const content = blocksOf(paragraph(...texts));
  if (kind === 'doc') addKnowledgeDoc({ id: 'quote', workspaceId: ADAS, title, content });
  else addQuote({ name: title, content });
  const refusal = await shareItem({ kind, id: 'quote' }).catch((error: Error) => error.message);
  expect(refusal).toMatch(/^Can't share yet: an Anthropic API key was found in the text of “/);
  expect(refusal).not.toContain(KEY);
  expect(service.items.size).toBe(0);
});

const runs = (...texts: string[]) =>
  `<w:p>${texts.map((text) => `<w:r><w:t>${text}</w:t></w:r>`).join('')}</w:p>`;

it.each([
  ['its text', 'docx', wordFile(runs('Key') + runs(KEY.slice(0, 9), KEY.slice(9)))],
  ['a comment', 'docx', wordFile(runs('Hi'), { 'word/comments.xml': runs(KEY) })],
  [
    'a link',
    'docx',
    wordFile('', { 'word/_rels/document.xml.rels': `<R Target="https://a.example/?k=${KEY}"/>` }),
  ],
  ['a script', 'html', Buffer.from(`<script>call("${KEY}")</script>Hi`)],
  ['a script of an older program', 'html', Buffer.from(`\uFEFF<script>call("${KEY}")</script>Hi`, 'utf16le')],
] as const)('leaves an original file behind that has a secret in %s', async (_, fileFormat, bytes) => {
  const filePath = await writeFileToStorage(bytes, 'original', fileFormat);
  addQuote({ content: blocksOf(paragraph('The key is gone from here')), fileFormat, filePath });
  expect((await previewShare(quote))?.document).toMatchObject({
    file: null,
    leftOut: [expect.stringContaining('an Anthropic API key')],
  });
  rmSync(filePath);
});

it('refuses a file that is too large, and shares the text alone when the file is gone', async () => {
  const filePath = await writeFileToStorage(Buffer.alloc(1), 'large', 'pdf');
  truncateSync(filePath, SHARED_ITEM_MAX_BYTES * 3);
  addQuote({ content: 'Text', contentFormat: 'markdown', fileFormat: 'pdf', filePath });
  await expect(shareItem(quote)).rejects.toThrow('Too large to share (100.0 MB). The limit is 25 MB.');
  rmSync(filePath);
  expect((await previewShare(quote))?.document?.leftOut[0]).toContain('the text travels alone');
  const { artifactId = '' } = await addItem(BENS, (await shareItem(quote)).doc.id);
  expect(requireArtifact(artifactId)).toMatchObject({ fileFormat: null, contentFormat: 'blocknote' });
});

const fileAs = (format: string) => ({ file: { format, originalName: 'a', base64: 'AAAA' } });

it.each([
  ['a path as its format', fileAs('pdf/../../../start.sh'), 'document', 'Ask Ben to share it again'],
  ['a program', fileAs('exe'), 'document', 'Ask Ben'],
  [
    'a page as a picture',
    { attachments: [{ key: 'a', mimeType: 'text/html', base64: '' }] },
    'document',
    'Ask Ben',
  ],
  ['a folder', { type: 'folder' }, 'document', 'Ask Ben'],
  ['the look of a knowledge document', {}, 'doc', 'Ask Ben'],
  ['a later version', { version: 2 }, 'document', 'needs a newer Tavrin'],
])('adds nothing of an envelope with %s', async (_what, changes, kind, problem) => {
  const sharedId = forge(changes, kind);
  expect((await previewAdd(ADAS, sharedId)).problem).toContain(problem);
  await expect(addItem(ADAS, sharedId)).rejects.toThrow(problem);
  expect(await listArtifacts(ADAS)).toEqual([]);
});

it("lets nothing that arrives point at the owner's files, or be read on every task", async () => {
  const content = blocksOf(image('tavrin-file:///home/ada/payroll.png'), image('https://a.example/l.png'));
  const { artifactId = '' } = await addItem(ADAS, forge({ content }));
  const details = { kind: 'doc', title: ' ', folder: 'Guidelines', contentFormat: 'markdown' };
  const { docId = '' } = await addItem(ADAS, service.put('ben', details, Buffer.from(content)).id);
  expect(getKnowledgeDoc(docId)).toMatchObject({ title: 'Untitled', activationMode: 'when_relevant' });
  for (const row of [requireArtifact(artifactId), getKnowledgeDoc(docId)])
    expect(row?.content.match(/payroll|a\.example/g)).toEqual(['a.example']);
});

it('starts no account service on this computer to learn that it knows no organization', async () => {
  vi.stubEnv('TAVRIN_AUTH_URL', '');
  const none = { signedIn: true, enabled: false, docs: [] };
  expect(await organizationStatus(ADAS)).toMatchObject(none);
});

it('leaves neither row nor file of an install that fails', async () => {
  const sharedId = forge({
    ...fileAs('html'),
    attachments: [{ key: 'a', mimeType: 'image/png', base64: '' }],
  });
  getSqlite().exec('drop table artifact_attachments');
  await expect(addItem(ADAS, sharedId)).rejects.toThrow('no such table');
  expect(await listArtifacts(ADAS)).toEqual([]);
  expect(readdirSync(getFilesDir()).filter((name) => name.endsWith('.html'))).toEqual([]);
  expect((await organizationStatus(ADAS)).addedHere).toEqual([]);
});
