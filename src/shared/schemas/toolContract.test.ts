/*
 * Pins down the two rules that tie fields of a tool contract together, and the default contract.
 * Each row lays its fields over a valid base that sends something outside, so a row without
 * `sideEffects` is no read.
 */
import { expect, test } from 'vitest';
import { DEFAULT_MCP_CONTRACT, ToolContractSchema } from './toolContract.ts';

const ROLLBACK = 'rollbackCapable=true requires rollbackToolName';
const CACHE = 'cacheableTtlSeconds is only valid for read-only side effects';

test.each([
  ['a read may be cached', { sideEffects: 'external_read', cacheableTtlSeconds: 300 }, []],
  ['a send may not, even for no time at all', { cacheableTtlSeconds: 0 }, [CACHE]],
  ['what can be undone names what undoes it', { rollbackCapable: true, rollbackToolName: 'unsend' }, []],
  ['both faults are told, in order', { rollbackCapable: true, cacheableTtlSeconds: 60 }, [ROLLBACK, CACHE]],
])('%s', (_name, fields, messages) => {
  const contract = { toolName: 'post', sideEffects: 'external_send', riskLevel: 'high', isIdempotent: false };
  const result = ToolContractSchema.safeParse({ ...contract, ...fields });
  // A valid contract has no `error`, which counts as an empty list.
  expect(result.error?.issues.map((issue) => issue.message) ?? []).toEqual(messages);
});

test('a connection tool that declares nothing gets a valid contract', () => {
  // Equality holds because the default already sets `rollbackCapable`, which parsing would
  // otherwise add.
  const contract = { ...DEFAULT_MCP_CONTRACT, toolName: 'mcp_x_do' };
  expect(ToolContractSchema.parse(contract)).toEqual(contract);
});
