import { expect, it, vi } from 'vitest';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { readRun } from '../runs.ts';
import { settleOwnAnswers } from './heldMessages.ts';

useTestDatabase();
const gmail = useGmail();
vi.setConfig({ testTimeout: 60_000 });

const HOUR = 3_600_000;
const ANNA = 'Anna <anna@berg.example>';

it.each([
  ['takes away what the owner has answered himself', { to: ANNA, at: 0 }, 'completed'],
  ['keeps what he had written before it', { to: ANNA, at: -2 * HOUR }, 'completed_with_errors'],
  ['keeps it when he has asked somebody else', { to: 'bob@berg.example', at: 0 }, 'completed_with_errors'],
])('%s', async (_, { to, at }, status) => {
  const mail = gmail.mailbox.receive({ from: ANNA, subject: 'Is it ready?', at: Date.now() - 3 * HOUR });
  const tool = `mcp_${GMAIL_CONNECTION}_gmail_send`;
  const input = { to: ANNA, subject: 'Re: Is it ready?', body: 'It is.', inReplyTo: mail.id };
  const runId = storeQueuedRun({
    status: 'completed_with_errors',
    startTime: timestamp(Date.now() - HOUR),
    playbookSnapshot: {},
    inputs: { [HELD_BACK_INPUT_KEY]: true },
  });
  const eventLog = [
    { type: 'tool_call', tool, input, id: '1' },
    { type: 'tool_result', tool, output: { error: 'Held', heldBack: true }, id: '1', outcome: 'rejected' },
  ];
  getDb().insert(runSteps).values({ id: runId, runId, name: 'Write', type: 'action', eventLog }).run();
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe('completed_with_errors');

  gmail.mailbox.ownerWrites({ inReplyTo: mail, to, text: 'Yes, come by.', at: Date.now() + at });
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe(status);
});
