/*
 * Pins down, table by table, how tool names are read: splitting a qualified name into connection
 * and bare name, telling reads from other tools, and inferring a contract from name and
 * annotations. The functions are called directly with plain values, without a bridge or a
 * connected server.
 */
import { expect, test } from 'vitest';
import { inferToolContract } from '../contracts/inferToolContract.ts';
import { inferReadOnlyHint } from './inferReadOnlyHint.ts';
import { bareMcpToolName, parseConnectionId } from './toolNames.ts';

const UUID = '0d3c7a52-0f51-4b0e-8a2f-6a4a6d6f7d10';

// For `mcp_a_b_gmail_send` the id `a_b` strips `mcp_a_b_`. With no id, or one that does not fit,
// the cut comes at the first underscore after `mcp_` and leaves `b_gmail_send`. `mcp_odd` has no
// such underscore and stays whole.
test.each([
  ['web_search', undefined, 'web_search'],
  ['mcp_abc_gmail_send', undefined, 'gmail_send'],
  ['mcp_a_b_gmail_send', 'a_b', 'gmail_send'],
  ['mcp_a_b_gmail_send', undefined, 'b_gmail_send'],
  ['mcp_a_b_gmail_send', 'other', 'b_gmail_send'],
  ['mcp_odd', undefined, 'mcp_odd'],
])('takes the bare name of %s (connection %s)', (name, connectionId, bareName) => {
  expect(bareMcpToolName(name, connectionId)).toBe(bareName);
});

// The ids are always passed, if only as an empty list, because leaving them out would make the
// function read the database. Both `a` and `a_b` fit the second name, and the longer wins.
test.each([
  [`mcp_${UUID}_list_issues`, [], UUID],
  ['mcp_a_b_search', ['a', 'a_b', 'b'], 'a_b'],
  ['mcp_gone_search', ['a'], 'gone'],
  ['gmail_search', ['gmail'], undefined],
  ['mcp_', [], undefined],
])('finds the connection in %s', (name, knownIds, connectionId) => {
  expect(parseConnectionId(name, knownIds)).toBe(connectionId);
});

// `get_order_updates` passes because "updates" is not the listed verb "update". `list_add_member`
// begins like a read but fails on "add", and `echo` fails for want of any reading word.
test.each([
  ['list_issues', true],
  ['getJiraIssue', true],
  ['notion-search', true],
  ['web_search', true],
  ['get_order_updates', true],
  ['get_or_create_contact', undefined],
  ['find_and_erase', undefined],
  ['list_add_member', undefined],
  ['gmail_mark_read', undefined],
  ['share_list', undefined],
  ['echo', undefined],
])('takes %s for read-only: %s', (name, hint) => {
  expect(inferReadOnlyHint(name)).toBe(hint);
});

type Annotations = { readOnlyHint?: boolean; destructiveHint?: boolean };
type Expected = [sideEffects: string, riskLevel: string, records: boolean | undefined, source: string];

// A destructive hint outweighs a read-only one. `readOnlyHint: false` turns `search_leads` into a
// write despite its name, yet `batch_delete_messages` is still judged by its name.
test.each<[string, Annotations | undefined, Expected]>([
  [
    'anything',
    { readOnlyHint: true, destructiveHint: true },
    ['destructive', 'critical', undefined, 'annotation'],
  ],
  ['search_issues', { readOnlyHint: true }, ['external_read', 'low', true, 'annotation']],
  ['list_allowed_directories', { readOnlyHint: true }, ['external_read', 'low', false, 'annotation']],
  ['batch_delete_messages', { readOnlyHint: false }, ['destructive', 'critical', undefined, 'prefix']],
  ['slack_post_message', undefined, ['external_send', 'high', undefined, 'prefix']],
  ['sendInvoice', undefined, ['external_send', 'high', undefined, 'prefix']],
  ['query_tickets', undefined, ['external_read', 'low', true, 'prefix']],
  ['get_post', undefined, ['external_read', 'low', false, 'prefix']],
  ['get_or_create_contact', undefined, ['external_write', 'high', false, 'default']],
  ['create_vendor', undefined, ['external_write', 'high', undefined, 'prefix']],
  ['todo_list_share', undefined, ['external_write', 'high', false, 'default']],
  ['get_next_number', { readOnlyHint: false }, ['external_write', 'high', false, 'default']],
  ['search_leads', { readOnlyHint: false }, ['external_write', 'high', false, 'default']],
  ['echo', { readOnlyHint: false }, ['external_write', 'high', false, 'default']],
])('infers the contract of %s with %j', (name, annotations, expected) => {
  const contract = inferToolContract(name, annotations);
  const { sideEffects, riskLevel, producesExternalRecords, source } = contract;
  expect([sideEffects, riskLevel, producesExternalRecords, source]).toEqual(expected);
  // Only reads count as idempotent, whatever the source of the verdict.
  expect(contract).toMatchObject({ toolName: name, isIdempotent: sideEffects === 'external_read' });
  expect(contract.repairStrategies).toHaveLength(2);
});
