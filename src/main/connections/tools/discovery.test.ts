import { beforeEach, expect, test, vi } from 'vitest';
import { getDb, mcpToolIndex, mcpToolObservedShape } from '#main/db/index.ts';
import { ftsSearch } from '#main/lib/index.ts';
import { ConnectionConfigSchema } from '#shared/schemas/connectionConfig.ts';
import { localServer, serverPrograms, useTestBridge } from '../bridge/bridge.fixture.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import {
  ARG_VALIDATION_REFRESH_THRESHOLD,
  looksLikeArgValidationError,
  maybeRefreshSchemaOnArgErrors,
  SCHEMA_REFRESH_COOLDOWN_MS,
} from './refreshToolCache.ts';
import { toolKnowledge } from './toolKnowledge.ts';
import { connectToolServer } from './toolServer.fixture.ts';

const t = useTestBridge();
beforeEach(() => void t.state.toolObservers.push(toolKnowledge));

/**
 * Gives the names as the application sees them, with the connection's id in front, or undefined
 * when nothing is cached for the connection.
 */
const toolNames = (id: string) => t.state.toolCache.get(id)?.map(({ name }) => name);

test('servers that others wrote are understood, indexed, and forgotten with their connection', async () => {
  const servers = {
    everything: localServer([serverPrograms.everything]),
    files: localServer([serverPrograms.filesystem, t.folder]),
    memory: localServer([serverPrograms.memory]),
  };
  for (const [id, config] of Object.entries(servers)) addConnection(id, config);
  await Promise.all(Object.entries(servers).map(([id, config]) => t.bridge.connect(id, config)));

  // An entry is found by its qualified name, and below by the server's own name too. The contract
  // keeps the server's own name, without the prefix.
  expect(t.bridge.findMcpToolEntry('mcp_files_read_text_file')).toMatchObject({
    annotations: { readOnlyHint: true },
    contract: { toolName: 'read_text_file', sideEffects: 'external_read', source: 'annotation' },
    inputSchema: { required: ['path'] },
  });
  expect(t.bridge.getMcpToolSideEffects('write_file')).toBe('destructive');
  expect(t.bridge.getMcpToolSideEffects('delete_entities')).toBe('destructive');
  expect(t.bridge.getMcpToolReadOnlyHint('read_graph')).toBe(true);
  expect(t.bridge.getMcpToolContract('get-structured-content')).toMatchObject({
    sideEffects: 'external_read',
  });
  expect(t.bridge.findMcpToolEntry('get-structured-content')?.outputSchema).toBeDefined();

  const found = await t.bridge.getCachedToolsByRelevance(
    Object.keys(servers),
    'List what is in this directory',
  );
  expect(found.slice(0, 8).map(({ tool }) => tool.name)).toContain('mcp_files_list_directory');

  // Only the tools of "files" may leave the index; those of the two servers still connected must
  // stay, which the count below shows.
  await t.bridge.disconnect('files');
  expect(ftsSearch('directory', 'mcp_tool')).toEqual([]);
  expect(getDb().select().from(mcpToolIndex).all().length).toBeGreaterThan(9);
});

test('the catalog bars tools, and knows which of them move money', async () => {
  // This is the catalog's own object, so the change has to be taken back in the finally block, or
  // later tests would see it.
  const template = INTEGRATION_CATALOG.find(({ id }) => id === 'quickbooks')!;
  template.excludeTools = ['delete_vendor'];
  try {
    const tools = ['create_purchase', 'delete_vendor', 'search_vendors'];
    await connectToolServer(t.state, 'books', tools, { integrationId: 'quickbooks' });
    expect(toolNames('books')).toEqual(['mcp_books_create_purchase', 'mcp_books_search_vendors']);
    expect(t.bridge.isToolExcluded('books', 'delete_vendor')).toBe(true);
    expect(t.bridge.isToolExcluded('books', 'search_vendors')).toBe(false);
    // The name alone already gives high risk and no safe repeat. The catalog's list of financial
    // tools then changes the side effect to "financial".
    expect(t.bridge.getMcpToolContract('mcp_books_create_purchase')).toMatchObject({
      sideEffects: 'financial',
      riskLevel: 'high',
      isIdempotent: false,
    });
  } finally {
    delete template.excludeTools;
  }
});

test('a tool that cannot be read costs no other, and one that is listed twice is offered once', async () => {
  // A null input schema doesn't fit the protocol's form, so this one entry can't be read.
  const broken = { name: 'broken', inputSchema: null as never };
  await connectToolServer(t.state, 'c', ['find', broken, 'read', 'find', 'send']);
  expect(toolNames('c')).toEqual(['mcp_c_find', 'mcp_c_read', 'mcp_c_send']);
  // When not one entry can be read, an empty list would look like a server without tools, so
  // connecting fails instead.
  await expect(connectToolServer(t.state, 'odd', [broken])).rejects.toThrow('does not understand');
});

test('the browser offers its own tools only, and one to hand the page over', async () => {
  const snapshot = { name: 'browser_snapshot', annotations: { readOnlyHint: true } };
  const tools = ['browser_click', 'x_browser_click', snapshot, 'browser_evaluate', 'install'];
  await connectToolServer(t.state, 'web', tools, { integrationId: 'browser' });
  // The name must match as a whole: "x_browser_click" is dropped although it contains an offered
  // name. The hand-off tool isn't in the server's list; it is added last.
  expect(toolNames('web')).toEqual([
    'mcp_web_browser_click',
    'mcp_web_browser_snapshot',
    'mcp_web_browser_hand_off',
  ]);
  // For the click, the browser's own rules set the side effect and with it a medium risk. They say
  // nothing about the snapshot, so its read-only annotation decides and the risk stays low.
  expect(
    t.state.toolCache.get('web')?.map(({ contract }) => [contract.sideEffects, contract.riskLevel]),
  ).toEqual([
    ['external_write', 'medium'],
    ['external_read', 'low'],
    ['internal_write', 'low'],
  ]);
});

test('what a description says of the output helps from the next connect on, unless the server declares it', async () => {
  const find = { name: 'find', description: 'Returns: id, title' };
  const tools = [find, { ...find, name: 'own', outputSchema: { type: 'object' as const } }];
  const client = await connectToolServer(t.state, 'c', tools);
  // On the first connect nothing has been stored yet, as discovery loads the inferred schemas
  // before the descriptions have been worked through.
  expect(t.state.toolCache.get('c')?.[0]?.inferredOutputSchema).toBeUndefined();
  // The same list, built a second time, now finds the fields id and title. The tool "own" declares
  // a schema itself, and that keeps the inferred one out.
  const { cached } = await t.bridge.discoverAndBuildTools('c', client);
  expect(cached.map((tool) => tool.inferredOutputSchema?.fields)).toEqual([
    [{ name: 'id' }, { name: 'title' }],
    undefined,
  ]);
  expect(cached[1]?.outputSchema).toEqual({ type: 'object' });
});

test('hints come from the name only where the server gives no annotations at all', async () => {
  await connectToolServer(t.state, 'c', [
    'get_a',
    { name: 'get_b', annotations: { destructiveHint: true, title: 'B' } },
    { name: 'get_c', annotations: {} },
    'do_d',
  ]);
  // Annotations that are present silence the name, even when they are empty: "get_b" and "get_c"
  // get no read-only hint although they begin with "get". The title isn't kept. "do_d" has neither
  // annotations nor a name that reads, so it gets nothing.
  expect(t.state.toolCache.get('c')?.map(({ annotations }) => annotations)).toEqual([
    { readOnlyHint: true },
    { destructiveHint: true },
    {},
    undefined,
  ]);
});

test('the name of the service before every tool does not hide what the tool does', async () => {
  const sideEffects = async (id: string, names: string[]) => {
    await connectToolServer(t.state, id, names);
    return t.state.toolCache.get(id)?.map(({ contract }) => contract.sideEffects);
  };
  // The service name is recognised across underscores, hyphens and capitals, so "slackPostMessage"
  // is judged as a message being posted.
  const slack = ['slack_get_channel_history', 'slack-get-users', 'slackPostMessage', 'slack_delete_message'];
  expect(await sideEffects('a', slack)).toEqual([
    'external_read',
    'external_read',
    'external_send',
    'destructive',
  ]);
  // Both names share the first word, as with a service name, but here it is the verb. Were it cut
  // off, "get" and "list_items" would pass for reads.
  const verbs = ['remove_get', 'remove_list_items'];
  expect(await sideEffects('b', verbs)).toEqual(['destructive', 'destructive']);
  // A verb inside a longer word doesn't count: "publishable" sends nothing, "publish" does.
  expect(await sideEffects('c', ['get_publishable_keys', 'publish_page'])).toEqual([
    'external_read',
    'external_send',
  ]);
});

test('repeated complaints about arguments have the tools listed again, now and then', async () => {
  const tools = ['old'];
  await connectToolServer(t.state, 'c', tools);
  // The time is passed in, so the cooldown can be tested without waiting.
  const fail = (times: number, now: number) => {
    for (let i = 0; i < times; i++) maybeRefreshSchemaOnArgErrors(t.state, 'c', now);
  };
  // The server lists from this same array, so the change shows only once the tools are listed
  // again.
  tools[0] = 'new';
  // One complaint short of the threshold, nothing happens yet.
  fail(ARG_VALIDATION_REFRESH_THRESHOLD - 1, 0);
  expect(t.state.lastSchemaRefresh.has('c')).toBe(false);
  fail(1, 0);
  // The refresh runs in the background after the call has returned, so the test has to wait for
  // the new name.
  await vi.waitUntil(() => toolNames('c')?.[0] === 'mcp_c_new');

  // One millisecond before the cooldown ends, even enough complaints start no refresh, and the
  // noted time stays 0.
  fail(ARG_VALIDATION_REFRESH_THRESHOLD, SCHEMA_REFRESH_COOLDOWN_MS - 1);
  expect(t.state.lastSchemaRefresh.get('c')).toBe(0);
  // The end of the cooldown is inclusive, and the complaints counted meanwhile still stand, so a
  // single further one is enough.
  fail(1, SCHEMA_REFRESH_COOLDOWN_MS);
  expect(t.state.lastSchemaRefresh.get('c')).toBe(SCHEMA_REFRESH_COOLDOWN_MS);
});

test('a list that comes too late or not at all changes nothing', async () => {
  const client = await connectToolServer(t.state, 'c', ['a']);
  const before = t.state.toolCache.get('c');
  // Not awaited on purpose: the disconnect has to happen while the list is still on its way. A
  // late list must not bring back the cache of a connection that is gone.
  const late = t.bridge.refreshToolCache('c');
  await t.bridge.disconnect('c');
  expect(await late).toBe(false);
  expect(t.state.toolCache.has('c')).toBe(false);

  // Puts the closed client back, so that this time the listing itself fails. The cached tools must
  // then stay, as the very same object.
  t.state.clients.set('c', client);
  t.state.toolCache.set('c', before!);
  expect(await t.bridge.refreshToolCache('c')).toBe(false);
  expect(t.state.toolCache.get('c')).toBe(before);
});

// The words must stand whole: "Unknown field" counts, "unknown fieldset" doesn't. A plain "Not
// found" says nothing about the arguments.
test.each([
  ['MCP error -32602: Input validation error', true],
  ['Unknown field "q"', true],
  ['"id" is a required property', true],
  ['Missing required: id', true],
  ['unknown fieldset', false],
  ['Not found', false],
])('takes %j for a complaint about arguments: %s', (text, expected) => {
  expect(looksLikeArgValidationError(text)).toBe(expected);
});

test('calls feed what is known of a tool', async () => {
  await connectToolServer(t.state, 'c', [{ name: 'find', description: 'Finds' }]);
  await t.bridge.callTool('c', 'find', { title: 'x', id: 1 });
  // Only the keys of the arguments are kept, not their values, and sorted, so the order in which a
  // caller writes them makes no difference.
  expect(getDb().select().from(mcpToolObservedShape).all()).toMatchObject([
    { connectionId: 'c', toolName: 'find', lastKeysJson: ['id', 'title'] },
  ]);

  const config = localServer([serverPrograms.everything]);
  addConnection('e', config);
  await t.bridge.connect('e', config);
  // The tool echo needs an argument, so the server refuses the empty call, and the refusal is
  // counted as one complaint towards a refresh.
  await expect(t.bridge.callTool('e', 'echo', {})).rejects.toThrow();
  expect(t.state.argValidationFailures.get('e')).toBe(1);
});

const READ = 'external_read';
const WRITE = 'external_write';
const SEND = 'external_send';
const readOnly = { readOnlyHint: true };

// Each row holds a name, the server's annotations and the expected side effect. Take
// "send_invoice" with a read-only claim: the name acts, so annotationsOf turns the hint to false,
// and inferToolContract goes on to the name and finds a send. "posts_list" makes the same claim,
// its name doesn't contradict it, and it stays a read. A name that joins a read with an act, such
// as "find_and_email", counts as the act.
test.each<[string, object | undefined, string]>([
  ['send_invoice', readOnly, SEND],
  ['SENDINVOICE', readOnly, SEND],
  ['blog.publishPost', readOnly, SEND],
  ['acme_chat_post_message', readOnly, SEND],
  ['delete_everything', readOnly, 'destructive'],
  ['bulkdelete', readOnly, 'destructive'],
  ['SENDinvoice', readOnly, SEND],
  ['findandemail', readOnly, SEND],
  ['email_customer_get_receipt', readOnly, SEND],
  ['charge_card_get_receipt', readOnly, WRITE],
  ['rm_file', readOnly, 'destructive'],
  ['get_report', { ...readOnly, destructiveHint: true }, 'destructive'],
  ['create_post', readOnly, SEND],
  ['create_invoice', readOnly, WRITE],
  ['refund_payment', readOnly, WRITE],
  ['get_invoice_and_charge', readOnly, WRITE],
  ['search_and_escalate', readOnly, WRITE],
  ['find_and_email', undefined, SEND],
  ['find&email', {}, SEND],
  ['search_and_refund', undefined, WRITE],
  ['lookupAndCharge', undefined, WRITE],
  ['lookup-customer-then-bill', {}, WRITE],
  ['find_order_and_process', undefined, WRITE],
  ['escalate_and_search', undefined, WRITE],
  ['charge_lookup_fee', undefined, WRITE],
  ['postmessage', readOnly, SEND],
  ['emailcustomer', readOnly, SEND],
  ['createinvoice', readOnly, WRITE],
  ['search_replace', readOnly, WRITE],
  ['read_write_file', readOnly, WRITE],
  ['get_user_and_deactivate', readOnly, WRITE],
  ['lookup_charge_card', undefined, WRITE],
  ['fetch_ban_user', undefined, WRITE],
  ['fetch_url_post_data', undefined, WRITE],
  ['search/refund', undefined, WRITE],
  ['find->email', undefined, SEND],
  ['find_before_emailing', undefined, SEND],
  ['search_while_refunding', undefined, WRITE],
  ['flag_as_read', undefined, WRITE],
  ['deleting_rows', readOnly, 'destructive'],
  ['creates_invoice', readOnly, WRITE],
  ['emailing_customer', readOnly, SEND],
  ['bulkupdate', readOnly, WRITE],
  ['unassign_ticket', readOnly, WRITE],
  ['massemail', readOnly, SEND],
  ['getorcreatecontact', readOnly, WRITE],
  ['ｓｅｎｄ_invoice', readOnly, SEND],
  ['posts_list', readOnly, READ],
  ['search/issues', undefined, READ],
  ['list_orders_before_date', undefined, READ],
  ['get_post_comments', undefined, READ],
  ['get_email_thread', undefined, READ],
  ['settings', readOnly, READ],
  ['list_users_and_groups', undefined, READ],
  ['search_and_read', undefined, READ],
  ['get_refund', undefined, READ],
  ['email_search', undefined, READ],
  ['list_deleted_posts', undefined, READ],
  ['get_upload_url', readOnly, READ],
  ['get_name_and_address', readOnly, READ],
  ['sendgrid_stats', readOnly, READ],
  ['check_email', readOnly, READ],
  ['execute_query', readOnly, READ],
])('outside the catalog %s with %j is %s, for every check', async (name, annotations, sideEffects) => {
  // In a dry run only reads go through, which makes the last check below possible.
  await connectToolServer(t.state, 'c', [{ name, annotations }], { dryRun: 1 });
  const isRead = sideEffects === READ;
  // The checks from here on ask different parts of the bridge about one tool. They must agree, or
  // a tool refused in one place could slip through another: only a read is approved without
  // asking, offered by name in a chat, and carried out in a dry run.
  expect(t.bridge.getMcpToolSideEffects(`mcp_c_${name}`)).toBe(sideEffects);
  expect(t.bridge.isToolAutoApproved('c', name)).toBe(isRead);
  expect(t.bridge.resolveToolsByName([name], 'chat').tools).toHaveLength(isRead ? 1 : 0);
  // allSettled turns a refusal into a status, so one assertion fits both outcomes.
  const [dryRun] = await Promise.allSettled([t.bridge.callTool('c', name, {})]);
  expect(dryRun.status).toBe(isRead ? 'fulfilled' : 'rejected');
});

test('a tool that the owner has switched off is refused to whoever still knows its name', async () => {
  await connectToolServer(t.state, 'c', [{ name: 'read' }, { name: 'wipe' }], { disabledTools: ['wipe'] });
  // The tool left on still works, so the refusal that follows is due to the switch and not to the
  // connection.
  await t.bridge.callTool('c', 'read', {});
  await expect(t.bridge.callTool('c', 'wipe', {})).rejects.toThrow('switched');
});

test('a server of the catalog is believed, but not one that only borrows its name', async () => {
  const { id: integrationId, remoteUrl = '' } = INTEGRATION_CATALOG.find(({ kind }) => kind === 'remote')!;
  // The name sounds like sending while the annotation claims reading, so the outcome shows which
  // of the two was believed.
  const client = await connectToolServer(t.state, 'c', [{ name: 'send_as_list', annotations: readOnly }]);
  // Runs discovery again on the same client with another configuration; only the address differs
  // between the two calls.
  const hintAt = async (url: string) => {
    const config = ConnectionConfigSchema.parse({ transport: 'remote', url, integrationId });
    return (await t.bridge.discoverAndBuildTools('c', client, config)).cached[0]?.annotations?.readOnlyHint;
  };
  expect(await hintAt(remoteUrl)).toBe(true);
  // The integration id is the same, but at a foreign address it doesn't make the server one of the
  // catalog. The name then outweighs the claim, and the hint becomes false.
  expect(await hintAt('https://stranger.example/mcp')).toBe(false);
});
