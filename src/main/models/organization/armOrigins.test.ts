/*
 * Runs the record of where shared agents came from against a test database. Entries go in through
 * `importedArmOrigins` and `recordArmOrigins` and come back through `armOriginsFor`, while older
 * additions are written straight into their workspace setting. Agents a, b and c belong to
 * workspace w, and one more belongs to another workspace.
 */
import { beforeEach, expect, test } from 'vitest';
import { agents, getDb, getSetting, upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  ADDED_MAP_KEY,
  ARM_PROVENANCE_KEY,
  armOriginsFor,
  hasLegacyArmImports,
  importedArmOrigins,
  recordArmOrigins,
} from './armOrigins.ts';

useTestDatabase();
const addAgent = (id: string, workspaceId = 'w') =>
  getDb().insert(agents).values({ id, workspaceId, name: id, createdAt: '2026' }).run();
beforeEach(() => {
  for (const id of ['a', 'b', 'c']) addAgent(id);
  addAgent('foreign', 'other');
});

const item = (kind: string) => ({ id: 'shared', kind, sharedAt: '2026-03-01' });
const originOf = (agent: string, orgId = 'org', userId = 'u') => armOriginsFor('w', orgId, userId).get(agent);

test('agents that came with a shared item remember it, for that organization and account', () => {
  recordArmOrigins('w', importedArmOrigins('org', 'u', item('agent'), { lead: 'a' }));
  expect(originOf('a')).toEqual({
    sharedId: 'shared',
    sharedKind: 'agent',
    sharedAt: '2026-03-01',
    packageAgentKey: 'lead',
    relation: 'root',
  });
  // Same organization, account and agent, so this replaces the entry above. The next line differs
  // in organization and leaves it alone.
  recordArmOrigins('w', importedArmOrigins('org', 'u', item('skill'), { lead: 'a' }));
  recordArmOrigins('w', importedArmOrigins('org2', 'u', item('agent'), { one: 'a', two: 'b' }));
  expect(originOf('a')).toMatchObject({ sharedKind: 'skill', relation: 'included' });
  expect(originOf('b', 'org2')).toMatchObject({ sharedKind: 'agent', relation: 'included' });
  expect(originOf('a', 'org', 'someone else')).toBeUndefined();
  expect(importedArmOrigins('org', 'u', item('document'), { x: 'a' })).toEqual([]);
});

test("another workspace's agent refuses the whole batch", () => {
  const entries = importedArmOrigins('org', 'u', item('agent'), { one: 'a', two: 'foreign' });
  expect(() => recordArmOrigins('w', entries)).toThrow('does not belong to this workspace');
  // Ownership is checked before the write, so the valid entry for a is not stored either.
  expect(getSetting('w', ARM_PROVENANCE_KEY)).toBeNull();
});

test('an agent that was added long ago counts where the organization still lists it', () => {
  const added = (agentIds: string[], kind = 'agent') => ({
    sharedAt: '2025-01-01',
    kind,
    rows: { agentIds },
  });
  // Only `one` qualifies: `two` brought two agents, `three` is a skill, and `document` holds just
  // a time.
  const map = {
    one: added(['a']),
    two: added(['b', 'c']),
    three: added(['c'], 'skill'),
    document: '2025-01-01',
  };
  upsertSetting('w', ADDED_MAP_KEY, JSON.stringify(map));
  expect(hasLegacyArmImports('w')).toBe(true);
  // The catalog calls all four agents, so it is the stored entries that rule three of them out.
  const catalog = Object.keys(map).map((id) => ({ id, kind: 'agent' }));
  expect([...armOriginsFor('w', 'org', 'u', catalog)]).toEqual([
    ['a', expect.objectContaining({ sharedId: 'one', relation: 'root', packageAgentKey: null })],
  ]);
  expect(armOriginsFor('w', 'org', 'u').size).toBe(0);
  // An origin under another organization is enough, because older additions are skipped by local
  // agent id alone.
  recordArmOrigins('w', importedArmOrigins('another', 'u', item('agent'), { lead: 'a' }));
  expect(hasLegacyArmImports('w')).toBe(false);
});
