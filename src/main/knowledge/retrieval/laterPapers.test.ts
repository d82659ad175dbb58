/*
 * Checks which papers are reported as written after a given one, what each is made to say, and how
 * limited room is shared among them. A helper files a paper and sets its day, and each case then
 * asks for the successors of an older paper. The first case mixes papers that must appear with
 * newer ones that must not; the second crowds one folder so that turns and the size limit decide.
 */
import { expect, it } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addKnowledgeDoc, setDocColumns } from '../docs/docStore.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { papersAfter, papersAfterFound } from './laterPapers.ts';

useTestDatabase();

const add = (day: string, title: string, content: string, more = {}): string => {
  const { id } = addKnowledgeDoc({ workspaceId: 'w', title, content, folder: 'Staff', ...more });
  // Sets the day that the paper is dated by, so the order in which a test adds papers does not
  // matter.
  setDocColumns(id, { fileMtime: `${day}T09:00:00.000Z` });
  return id;
};

it('tells of an older paper what was written since, in whatever words and folder', () => {
  add('2022-01-10', 'Fire drill', 'Meet at the gate.');
  const handbook = add('2023-04-11', 'Handbook', 'You get 18 days off.');
  const minutes = add('2026-06-15', 'Minutes', 'Annual leave goes up to 22.', { folder: 'Meetings' });
  // This paper and the next three are newer than the handbook, yet stay out: a table, a guideline,
  // one switched off and one the reader may not see. They are not counted in `more` either.
  add('2026-07-01', 'Rota', '| Day | Who |\n| --- | --- |\n| Monday | Ann |', { sourcePath: 'Rota.csv' });
  add('2026-07-02', 'Rule', 'Be brief.', { folder: 'Guidelines' });
  add('2026-07-03', 'Off', 'Forget this.', { active: false, activationMode: 'never' });
  add('2026-07-04', 'Secret', 'Not for this room.');
  // About 2,400 characters, over the 1,000 up to which a paper is quoted whole, so it can speak
  // only through a claim linked to it.
  const report = add('2026-08-01', 'Report', 'Many words. '.repeat(200));
  const { sourceId } = knowledgeCore.captureSource({
    workspaceId: 'w',
    kind: 'context_file',
    content: 'Report',
    refTable: 'knowledge_docs',
    refId: report,
  });
  const statement = 'The yard opens at six.';
  const targetId = knowledgeCore.writeClaim({ workspaceId: 'w', predicate: 'opens_at', statement });
  knowledgeCore.linkEvidence({ workspaceId: 'w', targetType: 'claim', targetId, sourceId });

  const mayRead = ({ title }: { title: string }) => title !== 'Secret';
  expect(papersAfter('w', [handbook], mayRead)).toEqual({
    papers: [
      { id: report, title: 'Report', changedOn: '2026-08-01', says: statement },
      { id: minutes, title: 'Minutes', changedOn: '2026-06-15', says: 'Annual leave goes up to 22.' },
    ],
    more: 0,
  });
  // What matches by a single word brings nothing along.
  const graph = [{ paperIds: [handbook], score: 0.3 }];
  // The best score is 1, so the cutoff is 0.6 and the handbook's 0.3 falls below it. That leaves
  // the report, and nothing is later than that.
  expect(papersAfterFound('w', { contextFiles: [{ id: report, score: 1 }], graph }).papers).toEqual([]);
});

it('of many takes those beside the older one and the newest, and says how many there are', () => {
  const rules = add('2020-01-01', 'Rules', 'Shoes cost $140.');
  // Twenty notes of 900 characters compete for 6,000. The letter shares the folder of the rules
  // and gets an early turn, so six notes and the letter fit (5,409) and a seventh note does not.
  for (let i = 10; i < 30; i++) add(`2025-01-${i}`, `Note ${i}`, 'x'.repeat(900), { folder: 'Notes' });
  add('2024-01-01', 'Letter', 'Now $155.');
  const { papers, more } = papersAfter('w', [rules]);
  expect(papers.map(({ title }) => title)).toEqual([
    'Note 29',
    'Note 28',
    'Note 27',
    'Note 26',
    'Note 25',
    'Note 24',
    'Letter',
  ]);
  // 21 later papers less the 7 shown.
  expect(more).toBe(14);
});
