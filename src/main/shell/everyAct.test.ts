/*
 * Checks that the approval card tells the owner everything a tool is about to be given. The tools
 * that act are collected from the app itself and from the account servers, sample arguments are
 * made from each one's input schema, and the card built from them is searched for every sample
 * text. A new tool in these lists is therefore tested without further work here.
 */
import { expect, test } from 'vitest';
import { authoringTools } from '#main/authoring/index.ts';
import { accountTemplates } from '#main/connections/catalog/accountTemplates.ts';
import { datasetTools } from '#main/datasets/index.ts';
import { documentTools } from '#main/documents/index.ts';
import { engineTools } from '#main/engine/index.ts';
import { googleTools } from '#main/mcp-servers/google-workspace/tools.ts';
import { calendarTools } from '#main/mcp-servers/microsoft-365/calendarTools.ts';
import { mailTools } from '#main/mcp-servers/microsoft-365/mailTools.ts';
import { writingTools } from '#main/mcp-servers/quickbooks/writingTools.ts';
import { inboxTools } from '#main/programs/inbox/index.ts';
import { rfpTools } from '#main/programs/rfp/index.ts';
import { roomTools } from '#main/rooms/index.ts';
import { builtInTools } from '#main/tools/index.ts';
import { approvalArgAt, buildApprovalPresentation } from '#shared/approval/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS, isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { toolFacts } from '#shared/tools/index.ts';

const own = [
  ...builtInTools({}),
  ...engineTools,
  ...rfpTools,
  ...inboxTools,
  ...roomTools,
  ...authoringTools,
  ...datasetTools,
  ...documentTools,
];

/** By its effect, or because a step of a workflow may want the owner's yes to it. */
const builtIn = own.flatMap(({ name, sideEffects, asksOwnerItself, inputSchema }) => {
  // Skips names that begin with `__`, tools that ask the owner on their own, and those that
  // declare no effect or only read.
  if (name.startsWith('__') || asksOwnerItself || !sideEffects || isReadOnlySideEffect(sideEffects))
    return [];
  const { atHand = [], onCall = [] } = toolFacts(name) ?? {};
  // The pattern is anchored, so a desk called `workflows` would not count. A tool without facts
  // has no desks and is then tested only if its effect is consequential.
  const isInWorkflows = [...atHand, ...onCall].some((desk) => /^(chat|run|errand|workflow)$/.test(desk));
  const asks = isInWorkflows || CONSEQUENTIAL_SIDE_EFFECTS.includes(sideEffects);
  return asks ? [{ toolName: name, inputSchema, known: { effect: sideEffects } }] : [];
});

const ofServers = Object.entries({
  'google-workspace': googleTools,
  'microsoft-365': [...mailTools, ...calendarTools],
  quickbooks: writingTools,
}).flatMap(([integrationId, tools]) => {
  // Tools hidden from the agent need no card. An integration without a template hides none.
  const hidden = accountTemplates.find(({ id }) => id === integrationId)?.agentHiddenTools ?? [];
  return tools
    .filter(({ name, isReadOnly }) => !isReadOnly && !hidden.includes(name))
    .map(({ name, inputSchema }) => ({ toolName: `mcp_1_${name}`, inputSchema, integrationId }));
});

/** Ids, and what only the service itself reads. Of a currency the owner sees the amounts. */
const FOR_MACHINES = /^(id|\w+Ids?|value|inReplyTo|recordType|CurrencyRef)$/;

/** Arguments that fit the schema, each text another one. */
function sampleOf(schema: unknown, name: string, told: string[]): unknown {
  // Below a machine field the texts go into a list of their own that nobody checks. `messageIds`
  // matches, for example, so its values need not appear on the card.
  const words = FOR_MACHINES.test(name) ? [] : told;
  const { type, enum: choices, const: only, properties, items, anyOf } = isRecord(schema) ? schema : {};
  if (only !== undefined) return only;
  // The first alternative stands for all of them, as does the first choice of an enum below, so
  // the other variants are not exercised.
  if (Array.isArray(anyOf)) return sampleOf(anyOf[0], name, words);
  if (Array.isArray(choices)) return choices[0];
  if (type === 'number' || type === 'integer') return 3;
  if (type === 'boolean') return true;
  if (type === 'array') return [sampleOf(items, name, words)];
  if (type === 'object') {
    const members = Object.entries(isRecord(properties) ? properties : {});
    return Object.fromEntries(members.map(([key, member]) => [key, sampleOf(member, key, words)]));
  }
  // The count of texts made so far keeps them distinct: the third, for `subject`, reads `The
  // subject of call 2`. A text repeated between fields could hide that one of them is not shown.
  const text = `The ${name} of call ${words.length}`;
  words.push(text);
  return text;
}

test.each([...builtIn, ...ofServers])(
  'the owner is told in words what $toolName will do, and reads all that it is given',
  ({ inputSchema, ...call }) => {
    const words: string[] = [];
    // Fills `words` as a side effect, so it has to run before the comparison at the end.
    const sample = sampleOf(inputSchema, 'input', words);
    const args = isRecord(sample) ? sample : {};
    const card = buildApprovalPresentation({ ...call, args });
    expect(card).toMatchObject({ recognized: true, consequence: expect.stringMatching(/\.$/) });
    expect(card.facts.map(({ label }) => label)).not.toContain('Id');
    // A fact may point at an argument by its path instead of repeating the value, so what lies at
    // the path counts as shown too.
    const read = card.facts.map(({ path }) => path && approvalArgAt(args, path));
    const shown = JSON.stringify([card, read]);
    // Comparing the missing texts with an empty list makes a failure name the arguments that the
    // owner would not see.
    expect(words.filter((text) => !shown.includes(text))).toEqual([]);
  },
);
