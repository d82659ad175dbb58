/*
 * Checks against a test database how confirmed facts end up in the scoring guideline. Most tests
 * install two packs with one guideline document, confirm facts through
 * captureConfirmedCompanyFacts, which also rewrites the document, and then compare its blocks as
 * short lines of text. They cover where a section starts and ends, what happens to the owner's own
 * words, the limits on lists and notes, and a section that loses its last fact.
 */
import { expect, test } from 'vitest';
import {
  getDb,
  INSTALLED_PACKS_KEY,
  knowledgeDocs,
  timestamp,
  upsertSetting,
  userProfile,
} from '#main/db/index.ts';
import { blockSelfText, parseDocumentJson } from '#shared/documents/index.ts';
import {
  FEDERAL_RFP_SCORING_GUIDELINE,
  FEDERAL_SCORING_TITLE as TITLE,
  SLED_SCORING_TITLE,
} from '#shared/packs/texts/rfpTexts.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addKnowledgeDoc, getKnowledgeDoc } from '../docs/docStore.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { captureConfirmedCompanyFacts, writeProductProfileSections } from './guidelineSections.ts';
import { landCandidates } from './landCandidates.ts';
import { deprecateStateEntity } from './stateEntities.ts';

useTestDatabase();

/**
 * Matches the line form that lines() produces, by its beginning only.
 */
const FOOTER = expect.stringMatching(/^paragraph Maintained from confirmed Company State/);

/** Both packs are installed, but the owner has deleted the guideline of one. */
function install(content = FEDERAL_RFP_SCORING_GUIDELINE) {
  const createdEntityIds = {
    agentIds: [],
    playbookIds: [],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  const packs = ['federal-rfp', 'sled-rfp'].map((packId) => [
    packId,
    { packId, installedAt: timestamp(), landingPlaybookId: null, createdEntityIds },
  ]);
  upsertSetting('w', INSTALLED_PACKS_KEY, JSON.stringify(Object.fromEntries(packs)));
  // Only the federal guideline gets a document, so the title of the other pack is expected among
  // the skipped ones.
  addKnowledgeDoc({ id: 'rules', workspaceId: 'w', title: TITLE, content });
}

/**
 * One line per block, such as "heading2 Bid preferences". A divider has no text, so trimming
 * leaves just "divider".
 */
const lines = () =>
  parseDocumentJson(getKnowledgeDoc('rules')?.content ?? '').blocks.map((block) =>
    `${block.type}${block.type === 'heading' ? String(block.props.level) : ''} ${blockSelfText(block)}`.trim(),
  );
const confirm = (categoryKey: string, ...names: string[]) =>
  captureConfirmedCompanyFacts(
    'w',
    names.map((name) => ({ categoryKey, name })),
  );

test('nothing is written without a pack, or without anything confirmed', () => {
  expect(writeProductProfileSections('w')).toEqual({ updated: [], skipped: [] });
  install();
  // Neither an entity added directly nor a landed candidate is confirmed by the owner, so the
  // guideline stays as it was.
  knowledgeCore.upsertEntity({ workspaceId: 'w', type: 'product', canonicalName: 'Mugs' });
  landCandidates('w', [{ category: 'products_services', name: 'Mugs' }]);
  expect(writeProductProfileSections('w')).toEqual({ updated: [], skipped: [TITLE, SLED_SCORING_TITLE] });
});

test("the pack's sections are replaced up to their dividers, the same each time, whatever the owner's text holds", () => {
  install();
  // Everything from the last divider on lies outside both sections and must come through
  // unchanged.
  const rules = lines().slice(lines().lastIndexOf('divider'));
  // The divider and the heading are there to tempt the rewrite: kept as they are, they would end
  // the section too early the next time.
  const profileText = 'We make signs.\n\n---\n\n# Since 1990';
  getDb()
    .insert(userProfile)
    .values({ id: 'w', workspaceId: 'w', profileText, createdAt: timestamp(), updatedAt: timestamp() })
    .run();
  confirm('bid_preferences', 'Nothing under\n---\n$5K');
  // This second capture rewrites both sections again, so the expected lines also prove that
  // nothing is doubled. The note of 200 characters is cut to 160.
  const fact = { categoryKey: 'products_services', name: 'Banners', note: 'x'.repeat(200) };
  expect(captureConfirmedCompanyFacts('w', [fact]).guideline).toEqual({
    updated: [TITLE],
    skipped: [SLED_SCORING_TITLE],
  });
  expect(lines()).toEqual([
    'heading2 Your products / services',
    'paragraph We make signs.',
    'paragraph Since 1990',
    'paragraph Products & services:',
    `bulletListItem Banners — ${'x'.repeat(160)}`,
    FOOTER,
    'divider',
    'heading2 Bid preferences',
    expect.stringMatching(/^paragraph These confirmed preferences OVERRIDE/),
    'bulletListItem Nothing under --- $5K',
    FOOTER,
    ...rules,
  ]);
  // Only shipped text was replaced, so no copy for the owner was made.
  expect(getDb().select().from(knowledgeDocs).all()).toHaveLength(1);
});

test('what the owner wrote into a section before it was kept up stays in a copy', () => {
  // Puts the owner's words where the shipped text asks for them, so the first rewrite meets text
  // that the pack does not contain.
  install(FEDERAL_RFP_SCORING_GUIDELINE.replace(/^> Replace.*$/m, 'Signs for schools. No civil works.'));
  confirm('products_services', 'Banners');
  // By now the section carries the footer, so this rewrite must not make a second copy.
  confirm('products_services', 'Flags');
  const others = getDb()
    .select()
    .from(knowledgeDocs)
    .all()
    .filter(({ id }) => id !== 'rules');
  expect(others).toMatchObject([
    { title: `${TITLE} (your edits)`, active: false, content: expect.stringContaining('No civil works.') },
  ]);
});

test('a section without a divider is replaced whole at its level, and a missing one is appended', () => {
  // The heading matches by containing the wanted words. Its section takes in the level 4 heading
  // and ends at "Rules", which has the same level.
  install('### Our: your products/services\n\nOld\n\n#### Detail\n\nOlder\n\n### Rules\n\nStay');
  // One more than a list may hold, hence the 12 expected below.
  confirm('products_services', ...Array.from({ length: 13 }, (_, n) => `Sign ${n}`));
  confirm('bid_preferences', 'Only Ohio');
  expect(lines().filter((line) => line.includes('Sign '))).toHaveLength(12);
  expect(lines().filter((line) => /^heading|Old|Stay/.test(line))).toEqual([
    'heading3 Your products / services',
    'heading3 Rules',
    'paragraph Stay',
    'heading2 Bid preferences',
  ]);
});

test('the last fact of a section leaves it when it is no longer true', () => {
  install();
  const products = lines().slice(0, lines().indexOf('divider') + 1);
  // Writes the section once, so that it bears the footer when its only fact is deprecated.
  const [id = ''] = confirm('bid_preferences', 'Only Ohio').entityIds;
  deprecateStateEntity('w', id);
  writeProductProfileSections('w');
  expect(lines().slice(0, products.length + 3)).toEqual([
    ...products,
    'heading2 Bid preferences',
    FOOTER,
    'divider',
  ]);
});
