import { expect, it } from 'vitest';
import { chatMessages, chatSessions, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { distillGaps } from './distillGaps.ts';
import { recordGapSignal } from './recordGapSignal.ts';
import { listOpenSignals } from './signals.ts';

useTestDatabase();
const { models } = useModelStandIns();

it('an empty search comes with what the agent then found, once it has answered', async () => {
  const now = timestamp();
  // Each name serves as session id and as question, so the open signals can be matched to their
  // chats at the end.
  const chats = ['staff hours', 'forgotten', 'private', 'still at work'];
  const workspaceId = 'w';
  getDb()
    .insert(chatSessions)
    .values(chats.map((id) => ({ id, workspaceId, createdAt: now, updatedAt: now })))
    .run();
  getDb()
    .insert(workflowRuns)
    .values({ id: 'run', workspaceId, agentId: 'a', startTime: now, outputs: ['The stall costs 40.'] })
    .run();
  for (const sessionId of chats)
    recordGapSignal({ workspaceId, kind: 'retrieval_empty', question: sessionId, sessionId });
  recordGapSignal({ workspaceId, kind: 'retrieval_empty', question: 'stall fee', runId: 'run' });

  // Stamped after the signals are recorded, since an answer counts from the time of its signal on.
  const answer = { role: 'assistant', createdAt: timestamp(), private: false } as const;
  getDb()
    .insert(chatMessages)
    .values([
      {
        ...answer,
        id: '1',
        sessionId: 'staff hours',
        content: 'As team.txt says, Marta is off on Wednesdays.',
      },
      { ...answer, id: '2', sessionId: 'forgotten', content: 'A', forgottenAt: now },
      { ...answer, id: '3', sessionId: 'private', content: 'B', private: true },
    ])
    .run();
  // Two signals reach the model, one from a chat and one from a run, so refs 0 and 1 consume both.
  models.reply('{"gaps":[],"ignoredRefs":[0,1]}');
  expect(await distillGaps(workspaceId)).toMatchObject({ ran: true });

  const asked = JSON.stringify(models.requests.at(-1)?.body);
  for (const found of ['Marta is off on Wednesdays', 'The stall costs 40']) expect(asked).toContain(found);
  const left = listOpenSignals(workspaceId).map(({ question }) => question);
  expect(left.toSorted()).toEqual(['forgotten', 'private', 'still at work']);
});
