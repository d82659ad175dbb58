/*
 * Checks how catalog integrations get their connections in the background, and what happens when
 * one fails or needs a sign-in. The first test breaks the program of a catalog entry, waits for
 * the failure, then mends it and expects the same row to connect. The second builds rows by hand
 * to see which of them stands for a remote integration.
 */
import { eq } from 'drizzle-orm';
import { afterEach, expect, test, vi } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { useTestBridge } from '../bridge/bridge.fixture.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { remoteTemplates } from '../catalog/remoteTemplates.ts';
import { builtinConfigFor, ensureBuiltinConnections, findBuiltinConnection } from './builtinConnections.ts';
import { requireConnection } from './connectionRow.ts';

useTestBridge();
const FINANCE = 'tavrin-finance-apis';
/**
 * The tests change this entry in place, so the original program is kept aside and put back after
 * each test.
 */
const template = findTemplate(FINANCE)!;
const { program } = template;

afterEach(async () => {
  template.program = program;
  await mcpBridge.disconnectAll();
});

test('an integration gets one connection, which is tried again after a failure', async () => {
  template.program = 'missing';
  // The repeated entry adds nothing, because its second turn finds the row that the first one
  // stored.
  const ids = ensureBuiltinConnections('other', [FINANCE, 'google-workspace', 'unknown', FINANCE]);
  expect(ids).toHaveLength(1);
  const row = () => requireConnection(ids[0]!);
  // The row lands in `default` although `other` was asked for.
  expect(row()).toMatchObject({ workspaceId: 'default', status: 'connecting' });
  await vi.waitFor(() => expect(row().status).toBe('error'), 20_000);

  const emit = vi.spyOn(eventBus, 'emit');
  template.program = program;
  // Empty because only ids of new connections are answered; the retry reuses the row.
  expect(ensureBuiltinConnections('other', [FINANCE])).toEqual([]);
  const connected = { type: 'connection.connected', connectionId: ids[0], toolCount: 4 };
  await vi.waitFor(() => expect(emit).toHaveBeenCalledWith(connected), 20_000);
  expect(row()).toMatchObject({ status: 'connected', toolCount: 4, lastErrorMessage: null });
});

test('a remote connection counts, unless it only borrows the name, and waits for its sign-in', () => {
  const { id } = remoteTemplates[0]!;
  const config = builtinConfigFor(id)!;
  addConnection('stranger', { transport: 'remote', url: 'https://a.example/', integrationId: id });
  addConnection('failed', config, { status: 'error' });
  addConnection('up', config, { status: 'connected' });
  ensureBuiltinConnections('default', [id]);
  // The failed row is left alone as long as a connected one stands for the integration.
  expect([findBuiltinConnection('w', id)?.id, requireConnection('failed').status]).toEqual(['up', 'error']);

  getDb().delete(connections).where(eq(connections.id, 'up')).run();
  ensureBuiltinConnections('default', [id]);
  expect(findBuiltinConnection('w', id)).toMatchObject({ id: 'failed', status: 'needs_reauth' });
});
