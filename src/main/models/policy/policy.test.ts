/*
 * Checks how a kind of work turns into a model id, with settings and usage rows written to a test
 * database and keys and sign-in set on `credentials`. The budget tests go through the spend ratio
 * and its cache, which decide between the normal and the economy tier. The others compare the
 * exact id that comes out for given keys, preferred providers, compile faults, overrides, stored
 * ids and modes.
 */
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { getDb, llmUsage, timestamp, upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useModelStandIns } from '../models.fixture.ts';
import { classifyCompileError, type CompileErrorClass } from './compileModel.ts';
import { getBudgetRatio, pickModel } from './pickModel.ts';
import {
  modelSupportsThinking,
  resolveCompileModel,
  resolveFixedModel,
  resolveMode,
  resolveModelForTask,
  resolveStoredModelId,
} from './resolveModelForTask.ts';
import { GLM_5_3 } from '#shared/schemas/modelModes.ts';

useTestDatabase();
const { credentials } = useModelStandIns();
afterAll(() => void vi.unstubAllEnvs());

/**
 * Opens the account route, which needs more than the token: once the keys test takes the service
 * address away again, `pickModel` finds nothing.
 */
function signIn(): void {
  credentials.accessToken = 'account-access';
  vi.stubEnv('TAVRIN_PROXY_URL', 'http://127.0.0.1:1');
}

describe('under a budget', () => {
  // What is known of a workspace's budget outlives a test.
  let workspaceId = 'w0';
  // The ratio is cached by workspace id for 60 seconds in a map that lives as long as the module.
  // A new id before each test ('w0' becomes 'w1', then 'w2') keeps one test from reading the ratio
  // of another.
  beforeEach(() => void (workspaceId = `w${Number(workspaceId.slice(1)) + 1}`));

  function spend(cost: number, createdAt = new Date()): void {
    const row = { model: 'm', inputTokens: 1, outputTokens: 1, cost, createdAt: timestamp(createdAt) };
    getDb()
      .insert(llmUsage)
      .values({ id: crypto.randomUUID(), workspaceId, ...row })
      .run();
  }

  test('everyday work becomes cheap from 80 percent on, work with a tier of its own never', () => {
    upsertSetting(workspaceId, 'monthly_budget_usd', '100');
    spend(80);
    // 80 of 100 gives 0.8, which is no longer below the threshold, so the normal tier becomes
    // economy. 'plan_critique' names the reasoning tier, and then the ratio is not even read.
    expect(resolveModelForTask('knowledge_query', { workspaceId })).toBe('claude-haiku-4-5');
    expect(resolveModelForTask('plan_critique', { workspaceId })).toBe('claude-opus-5');
  });

  test.each(['abc', '0', '-5', ''])('a budget of "%s" is none', (budget) => {
    upsertSetting(workspaceId, 'monthly_budget_usd', budget);
    spend(1000);
    // Null has to mean "no budget" here. Dividing by '0' would give Infinity and push the
    // workspace into the economy tier.
    expect(getBudgetRatio(workspaceId)).toBeNull();
    expect(pickModel(workspaceId)).toBe('claude-sonnet-5');
  });

  test('only this month counts, and new spend shows after a minute', () => {
    // Months count from 0, so this is May 1, 00:05. Only `Date` is faked; real timers keep
    // running.
    vi.useFakeTimers({ now: new Date(2026, 4, 1, 0, 5), toFake: ['Date'] });
    try {
      upsertSetting(workspaceId, 'monthly_budget_usd', '10');
      spend(7, new Date(2026, 3, 30, 23, 59));
      spend(2, new Date(2026, 4, 1, 0, 1));
      expect(getBudgetRatio(workspaceId)).toBe(0.2);
      spend(3, new Date(2026, 4, 1, 0, 2));
      // The ratio read at 00:05 holds until 00:06, so the 3 just spent does not show yet.
      expect(getBudgetRatio(workspaceId)).toBe(0.2);
      vi.setSystemTime(new Date(2026, 4, 1, 0, 7));
      // 00:07 is past the expiry: (2 + 3) / 10 is 0.5, and the 7 from April 30 stays out.
      expect(getBudgetRatio(workspaceId)).toBe(0.5);
    } finally {
      // In `finally`, so that a failed expectation does not leave the later tests in May 2026.
      vi.useRealTimers();
    }
  });
});

test('the keys that are there decide, the account comes last', () => {
  credentials.keys = { openai: 'k' };
  signIn();
  expect(pickModel('w', 'economy')).toBe('gpt-6-luna');
  credentials.keys = {};
  // Without a key no candidate passes the key check, so the account route answers with the first
  // one of the tier, whatever its provider.
  expect(pickModel('w')).toBe(GLM_5_3);
  // The account service on this computer has no models.
  vi.stubEnv('TAVRIN_PROXY_URL', undefined);
  expect(pickModel('w')).toBeNull();
});

test('the provider of the chosen model is asked first', () => {
  upsertSetting('w', 'default_model', 'gemini-3.8-flash');
  // The setting names a flash model, yet another Gemini model comes out: it lends its provider,
  // while the tier still decides the model.
  expect(pickModel('w', 'reasoning')).toBe('gemini-3.1-pro-preview');
  expect(pickModel('elsewhere', 'reasoning')).toBe('claude-opus-5');
});

test.each<[CompileErrorClass | undefined, number | undefined, string]>([
  ['wiring', undefined, 'gemini-3.8-flash'],
  ['wiring', 5, 'gemini-3.8-flash'],
  ['wiring', 6, 'claude-sonnet-4-6'],
  ['invariant', 1, 'gemini-3.1-pro-preview'],
  ['structural', 1, 'gemini-3.1-pro-preview'],
  ['ambiguous', 1, 'claude-sonnet-4-6'],
  [undefined, undefined, 'claude-sonnet-4-6'],
])('a plan with a fault of class %s in %s steps is repaired by %s', (errorClass, stepCount, model) => {
  credentials.keys = { google: 'k' };
  signIn();
  // Without a class the whole hint is undefined, so the last row covers a call with no hint.
  expect(resolveCompileModel({ compileHint: errorClass && { errorClass, stepCount } })).toBe(model);
});

test.each([
  ['missing_staging', 'wiring'],
  ['dag_cycle', 'invariant'],
  ['finalize_after_consumer', 'invariant'],
  ['step_count_mismatch', 'structural'],
  ['tool_unresolved', 'ambiguous'],
])('%s is of class %s', (code, errorClass) => expect(classifyCompileError(code)).toBe(errorClass));

test('the owner chooses where the work has no fixed model', () => {
  const chosen = (modelOverride: string) => resolveModelForTask('judge', { modelOverride });
  // The date is cut off because the catalog knows 'gpt-4o' but not the dated id. The override
  // counts at all because 'judge' has a tier; the fixed 'inbox_triage' below ignores it.
  expect(chosen('gpt-4o-2024-08-06')).toBe('gpt-4o');
  expect(chosen('tavrin-private')).toBe(GLM_5_3);
  expect(resolveModelForTask('inbox_triage', { modelOverride: 'gpt-4o' })).toBe('claude-haiku-4-5');
  expect(resolveFixedModel('inbox_triage')).toBe('claude-haiku-4-5');
  expect(() => resolveFixedModel('judge')).toThrow(
    "resolveFixedModel: 'judge' is not a fixed-model task (strategy: tier)",
  );
  expect(() => resolveModelForTask('run_agent')).toThrow(
    "resolveModelForTask: 'run_agent' is resolved at its call-site (agent-runtime), not via the policy resolver",
  );
});

// An id is shortened only if the catalog knows the result: 'gpt-1' is unknown, so 'gpt-1-20200101'
// stays whole.
test('older ids keep their meaning', () => {
  expect(['models/gemini-2.5-pro', 'gpt-4o-latest', 'gpt-1-20200101'].map(resolveStoredModelId)).toEqual([
    'gemini-2.5-pro',
    'gpt-4o',
    'gpt-1-20200101',
  ]);
  expect(
    ['claude-sonnet-4-20250514', 'claude-haiku-4-5', 'gpt-4o', 'claude-2'].map(modelSupportsThinking),
  ).toEqual([true, true, false, false]);
});

// The model id alone does not tell the modes apart, so a caller that must keep a turn private
// needs the `private` flag.
test('both modes run on one model, and only one is private', () => {
  expect(resolveMode('tavrin-auto')).toEqual({ model: GLM_5_3, private: false });
  expect(resolveMode('tavrin-private')).toEqual({ model: GLM_5_3, private: true });
});
