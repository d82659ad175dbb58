/*
 * Checks how structured model calls repair, fail and record usage, with queued replies in place of
 * a model and a test database behind the usage records. Each test queues its replies before it
 * asks, then looks at the result, the requests that were sent, or the recorded rows.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { getDb, llmUsage } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useModelStandIns } from '../models.fixture.ts';
import { callLLMAndParse, type StructuredCallOptions } from './callLLMAndParse.ts';
import { draftWithModel } from './draftWithModel.ts';

const { models } = useModelStandIns();

useTestDatabase();
/**
 * One row is expected for each model call, not for each question asked.
 */
const recorded = () => getDb().select().from(llmUsage).all();

const schema = z.object({ names: z.array(z.string()) });
const usage = { inputTokens: 10, outputTokens: 5 };
const ask = (options?: StructuredCallOptions) =>
  callLLMAndParse('claude-haiku-4-5', 'Answer in JSON.', 'Who?', schema, options);

// The first reply has text where a list belongs; the second is right but wrapped in a code fence,
// which the parser must accept. Tokens add up over both calls: 10 + 10 in and 5 + 5 out.
test('an answer that does not fit is sent back once, and both calls are counted', async () => {
  models.reply('{"names":"Ann"}', { usage });
  models.reply('```json\n{"names":["Ann"]}\n```', { usage });
  expect(await ask({ workspaceId: 'w', usageType: 'judge', roomId: 'r' })).toEqual({
    data: { names: ['Ann'] },
    text: '```json\n{"names":["Ann"]}\n```',
    inputTokens: 20,
    outputTokens: 10,
    stopReason: 'end_turn',
  });
  // The repair request must name the field that failed, or the model could not tell what to
  // correct.
  expect(models.requests[1]?.prompt).toContain('names: ');
  const row = { workspaceId: 'w', usageType: 'judge', roomId: 'r', model: 'claude-haiku-4-5', ...usage };
  expect(recorded()).toMatchObject([row, row]);
});

test('a cut-off list is taken as far as it goes', async () => {
  // The unfinished "Be" is dropped and the list closed after "Ann", which fits the schema, so no
  // repair follows. Without a workspace nothing is recorded.
  models.reply('{"names":["Ann","Be', { cutOff: true });
  expect(await ask()).toMatchObject({ data: { names: ['Ann'] }, stopReason: 'max_tokens' });
  expect(recorded()).toEqual([]);
});

test('a call for a workspace is counted, also when it does not say what for', async () => {
  models.reply('{"names":[]}', { usage });
  await ask({ workspaceId: 'w' });
  expect(recorded()).toMatchObject([{ workspaceId: 'w', usageType: null, ...usage }]);
});

test('an answer that never fits fails with the words that callers look for', async () => {
  // With skipRepair one reply is enough, as a second request is never made. The next question uses
  // two, which makes the 3 requests counted at the end.
  models.reply('No.');
  await expect(ask({ skipRepair: true })).rejects.toThrow(/^LLM output did not match schema.*JSON/);
  models.reply('No.');
  models.reply('{}');
  await expect(ask()).rejects.toThrow(/^LLM output did not match schema.*names/);
  expect(models.requests).toHaveLength(3);
});

// No usage type is passed here, so the one in the rows comes from draftWithModel.
test('a draft that never fits is counted all the same', async () => {
  models.reply('No.', { usage });
  models.reply('{}', { usage });
  const call = { workspaceId: 'w', model: 'claude-haiku-4-5', schema };
  await expect(draftWithModel({ ...call, systemPrompt: '', userMessage: 'Who?' })).rejects.toThrow('names');
  const row = { workspaceId: 'w', usageType: 'artifact_generate', ...usage };
  expect(recorded()).toMatchObject([row, row]);
});

test('failures of the call itself come through unchanged', async () => {
  // An error of the call must not turn into a schema mismatch, as callers need its retryable mark.
  models.reply({ fail: 'overloaded' });
  await expect(ask()).rejects.toMatchObject({ name: 'ClassifiedError', retryable: true });
  models.reply({ stall: true });
  const caller = new AbortController();
  const asked = ask({ signal: caller.signal });
  // Waits until the stalled request has arrived, so that the abort hits a call in progress. It is
  // the second request, after the overloaded one.
  await expect.poll(() => models.requests).toHaveLength(2);
  caller.abort(new DOMException('Too late', 'TimeoutError'));
  await expect(asked).rejects.toMatchObject({ name: 'TimeoutError' });
  // The abort must also reach the model request, not just reject the caller's promise.
  await expect.poll(() => models.requests[1]?.abandoned).toBe(true);
  models.reply({ stall: true });
  // Here no caller aborts: the 50 ms limit of the call itself ends it.
  await expect(ask({ timeoutMs: 50 })).rejects.toMatchObject({ name: 'TimeoutError' });
});
