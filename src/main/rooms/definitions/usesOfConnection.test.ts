/*
 * Checks, against a test database, which playbooks and rooms are named as users of one connection.
 * Its tools may stand in a playbook's tool list or only inside its plan.
 */
import { expect, it } from 'vitest';
import { getDb, playbooks, programSourceBindings, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addProgram, WORKSPACE } from './room.fixture.ts';
import { usesOfConnection } from './usesOfConnection.ts';

useTestDatabase();

it('names the work that needs a connection, and none that needs another', () => {
  const now = timestamp();
  const add = (name: string, fields: Partial<typeof playbooks.$inferInsert>) =>
    getDb()
      .insert(playbooks)
      .values({ id: name, workspaceId: WORKSPACE, name, createdAt: now, lastModified: now, ...fields })
      .run();
  add('Weekly orders', { requiredTools: ['mcp_shop_list_orders'] });
  // Has the tool only in a step of its plan, so just the second of the two searches can find it.
  add('Reminders', { planData: { steps: [{ allowedTools: ['mcp_shop_find_customer'] }] } });
  add('Old list', { requiredTools: ['mcp_shop_list_orders'], status: 'archived' });
  // The id `shop2` begins with `shop`, yet `mcp_shop_` does not occur in `mcp_shop2_list_orders`,
  // so this one must stay out.
  add('Books', { requiredTools: ['mcp_shop2_list_orders'] });
  const binding = { sourceKey: 'orders', integrationId: 'shop', createdAt: now, updatedAt: now };
  getDb()
    .insert(programSourceBindings)
    .values({
      ...binding,
      id: 'b',
      workspaceId: WORKSPACE,
      programId: addProgram('stock'),
      connectionId: 'shop',
    })
    .run();
  expect(usesOfConnection('shop')).toEqual({
    workflows: ['Weekly orders', 'Reminders'],
    rooms: ['Stock'],
    jobs: [],
  });
});
