/*
 * Runs profile saves against a test database and reads back what they leave behind: the profile
 * row, the document made from it, the memory profile and the analytics event. Each test starts
 * without a profile, so its first successful save creates the row and later saves merge into it.
 * Raw SQL stands in for events from outside, such as a document that has vanished.
 */
import { expect, it } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addKnowledgeDoc, getKnowledgeDoc } from '../docs/docStore.ts';
import { projectKnowledgeContent } from '../docs/docText.ts';
import { listKnowledgeDocs, updateKnowledgeDoc } from '../docs/library.ts';
import { getMemoryProfile } from './memoryProfile.ts';
import { getUserProfile, upsertUserProfile } from './userProfile.ts';

useTestDatabase();

/**
 * The space makes the encoding visible: in the id below it has become `%20`.
 */
const workspaceId = 'a b';
const docId = 'user-profile-default:a%20b';

it('keeps what is left out, and lets the document follow the text, also after it was deleted', () => {
  upsertUserProfile({ workspaceId, role: 'owner', company: 'Signs', priorities: ['bids'], profileText: ' ' });
  expect(getKnowledgeDoc(docId)?.content).toContain('Tell Tavrin about yourself');
  expect(getMemoryProfile(workspaceId).profile).toBeNull();

  upsertUserProfile({ workspaceId, profileText: 'We make signs.' });
  expect(getKnowledgeDoc(docId)?.content).toContain('We make signs.');
  expect(getMemoryProfile(workspaceId).profile).toBe('We make signs.');

  getSqlite().exec('DELETE FROM knowledge_docs');
  // A null role clears the role, while null priorities count as left out and keep `bids`. This
  // call brings no text, so the new document is filled from the stored one.
  expect(upsertUserProfile({ workspaceId, role: null, priorities: null })).toMatchObject({
    role: null,
    company: 'Signs',
    priorities: ['bids'],
    knowledgeDocId: docId,
  });
  expect(getKnowledgeDoc(docId)).toMatchObject({
    content: expect.stringContaining('We make signs.'),
    folder: 'Context',
    activationMode: 'always',
  });
});

it('loses nothing that the owner has written into the document', () => {
  upsertUserProfile({ workspaceId, role: 'owner' });
  updateKnowledgeDoc(docId, { content: 'Never call before nine.' });
  const texts = () =>
    listKnowledgeDocs({ workspaceId }).map(({ id, title, active }) => {
      const doc = getKnowledgeDoc(id);
      return [title, active, doc && projectKnowledgeContent(doc)];
    });
  // No text comes with this save, so the words are unchanged and the owner's sentence stays where
  // it is.
  upsertUserProfile({ workspaceId, priorities: ['bids'] });
  expect(texts()).toEqual([['About you', true, 'Never call before nine.']]);

  // The first text finds the owner's sentence and sets it aside. The second finds just what the
  // first had written, so one copy remains and not two.
  for (const profileText of ['We make signs.', 'We make banners.'])
    upsertUserProfile({ workspaceId, profileText });
  expect(texts()).toEqual([
    ['About you', true, 'About you\nWe make banners.'],
    ['About you (your edits)', false, 'Never call before nine.'],
  ]);
});

it('never writes into another workspace’s document', () => {
  for (const id of [docId, 'user-profile-default'])
    addKnowledgeDoc({ id, workspaceId: 'other', title: 'Theirs' });
  expect(() => upsertUserProfile({ workspaceId })).toThrow(
    'Profile document ownership requires project repair',
  );
  expect(getUserProfile(workspaceId)).toBeNull();
  // Even the default workspace gets a suffixed id here, because 'other' already holds the plain
  // one.
  expect(upsertUserProfile({ workspaceId: 'default' }).knowledgeDocId).toBe('user-profile-default:default');
});

it('does not report the priorities that the owner wrote', () => {
  upsertUserProfile({
    workspaceId,
    priorities: ['custom:Sell the shop', 'bids'],
    connectedSources: { gmail: true, slack: false },
  });
  const properties = getSqlite().prepare<[], string>('SELECT properties FROM analytics_events').pluck().get();
  expect(JSON.parse(properties ?? '')).toEqual({
    role: null,
    priority_ids: ['bids'],
    priority_count: 2,
    custom_priority_count: 1,
    connected_sources: ['gmail'],
  });
});
