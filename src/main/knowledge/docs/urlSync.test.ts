import { expect, onTestFinished, test } from 'vitest';
import { timestamp } from '#main/db/index.ts';
import { asHtml, redirect, send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { addKnowledgeDoc, requireKnowledgeDoc } from './docStore.ts';
import { projectKnowledgeContent } from './docText.ts';
import { createKnowledgeDoc, listKnowledgeDocs, updateKnowledgeDoc } from './library.ts';
import { urlSyncService } from './urlSync.ts';

useTestDatabase();
const web = useWebStandIn();

const URL = 'https://mill.example/prices';
const page = (price: string) =>
  send(
    asHtml({
      title: 'Mill prices',
      paragraphs: [`Flour costs ${price}.`, 'We deliver to every bakery in town. '.repeat(20)],
    }),
  );
const textOf = (id: string) => projectKnowledgeContent(requireKnowledgeDoc(id));

test('a document follows its page, and loses neither the owner’s edits nor its text to a bad day', async () => {
  web.serve(URL, page('80 cents'));
  const { id, ...created } = await createKnowledgeDoc({ workspaceId: 'w', sourceUrl: URL });
  expect(created).toMatchObject({
    title: 'Mill prices',
    syncStatus: 'idle',
    ingestQuality: 'good',
    ingestStrategy: 'turndown',
  });
  web.serve(URL, page('90 cents'));
  await urlSyncService.syncOne(id);
  expect(textOf(id)).toContain('90 cents');

  updateKnowledgeDoc(id, { content: 'Ask for the discount' });
  // The page is served as it was at the last read, so the sync finds nothing new and the owner's
  // edit stands.
  await urlSyncService.syncOne(id);
  expect(textOf(id)).toBe('Ask for the discount');

  // This page has as much text as the ones that read well, so the redirect to it has to fail for
  // its private address and not for thin content.
  const inside = `http://127.0.0.1:${web.env.TAVRIN_STAND_IN_WEB_PORT}/admin`;
  web.serve(inside, page('a secret'));
  for (const badDay of [send('Down', 'text/html', 404), send('<p>Please sign in</p>'), redirect(inside)]) {
    web.serve(URL, badDay);
    await expect(urlSyncService.syncOne(id)).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' });
    expect([requireKnowledgeDoc(id).syncStatus, textOf(id)]).toEqual(['error', 'Ask for the discount']);
  }

  web.serve(URL, page('a dollar'));
  await urlSyncService.syncOne(id);
  expect(textOf(id)).toContain('a dollar');
  const [, kept, ...more] = listKnowledgeDocs({ workspaceId: 'w' });
  expect([kept, ...more]).toMatchObject([
    { title: 'Mill prices (your edits)', active: false, sourceUrl: null },
  ]);
  expect(textOf(kept?.id ?? '')).toBe('Ask for the discount');
});

test('a new address is read also while the old one still is', async () => {
  const { id } = addKnowledgeDoc({ workspaceId: 'w', title: 'Mill', sourceUrl: `${URL}/gone` });
  // Not awaited, so that this read is still under way when the address changes. Nothing is served
  // at the old address, and its failure must not mark the document, which has to end as idle.
  const old = urlSyncService.syncOne(id);
  web.serve(URL, page('a dollar'));
  updateKnowledgeDoc(id, { sourceUrl: URL });
  await Promise.all([expect(old).rejects.toThrow(), urlSyncService.syncOne(id)]);
  expect([requireKnowledgeDoc(id).syncStatus, textOf(id)]).toEqual([
    'idle',
    expect.stringContaining('a dollar'),
  ]);
});

test('a page that cannot be read still gives a document', async () => {
  const doc = await createKnowledgeDoc({ workspaceId: 'w', sourceUrl: 'https://www.mill.example/gone/' });
  expect(doc).toMatchObject({
    title: 'mill.example/gone',
    syncStatus: 'error',
    content: '',
    lastSyncedAt: null,
  });
});

test('the service reads what is due, in every workspace, and what becomes due', async () => {
  const linked = (title: string, syncSchedule: 'manual' | 'daily' | 'weekly', more = {}) => {
    const sourceUrl = `https://mill.example/${title}`;
    web.serve(sourceUrl, page(title));
    // Two days ago is past the daily period of 24 hours but within the weekly one of 7 days.
    const lastSyncedAt = timestamp(Date.now() - 2 * 86_400_000);
    return addKnowledgeDoc({ workspaceId: title, title, sourceUrl, syncSchedule, lastSyncedAt, ...more }).id;
  };
  const weekly = linked('weekly', 'weekly');
  const cutOff = linked('manual', 'manual', { syncStatus: 'syncing' });
  linked('paused', 'daily', { active: false });
  const daily = linked('daily', 'daily');

  onTestFinished(urlSyncService.start());
  await expect.poll(() => textOf(daily)).toContain('costs daily');
  expect(web.visits).toEqual(['mill.example/daily']);
  expect(requireKnowledgeDoc(cutOff).syncStatus).toBe('error');

  // Last read two days ago, the document falls due once its schedule is daily. The poll gives up
  // long before the hourly timer fires, so the change itself has to prompt a round.
  updateKnowledgeDoc(weekly, { syncSchedule: 'daily' });
  await expect.poll(() => textOf(weekly)).toContain('costs weekly');
});
