import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage, JSONRPCRequest, Tool } from '@modelcontextprotocol/sdk/types.js';
import playwright from 'playwright-core/lib/coreBundle';
import {
  BROWSER_READ_ONLY_TOOLS,
  formFields,
  hostOfUrl,
  isElementRef,
  isOfferedBrowserTool,
  McpChannelTransport,
  ONLY_WEB_PAGES,
  opensAddress,
  TOOL_NOT_AVAILABLE,
  type ChannelMux,
} from '#shared/browser/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentBrowser } from './AgentBrowser.ts';
import { firstLine, log } from './helpers.ts';
import { keepPasswordsWhole, passwordHooks } from './passwords.ts';

/** `filename` would write an unmasked result to disk; `_meta` moves the working folder. */
const WITHHELD_ARGUMENTS = new Set(['filename', 'isolatedContext', '_meta']);
const REF_ARGUMENTS = ['target', 'startTarget', 'endTarget'];
const REF_DESCRIPTION = 'Its ref in the latest browser_snapshot, such as "e6". Never a selector.';
const NAME_ARGUMENTS = new Set(['element', 'startElement', 'endElement']);
const NAME_DESCRIPTION = 'What it is, for the person who approves';
const SNAPSHOT_DESCRIPTION =
  'Read the current page: its text, and its elements with the refs that the other tools take. Actions do not return the page: call this behind them, in the same answer.';

/** Serves the library's browser tools, narrowed to what the policy can judge. */
export async function serveTools(mux: ChannelMux, browser: AgentBrowser, outputDir: string): Promise<void> {
  const config = {
    outputDir,
    filePaths: 'absolute',
    // Or actions write snapshots, and pages their console, to disk, with any password in them.
    snapshot: { mode: 'none' },
    console: { level: 'none' },
    // Or pages add tools of their own.
    webmcp: false,
  };
  const server = await playwright.tools.createConnection(config, () => browser.getContext());
  await server.connect(narrowed(new McpChannelTransport(mux, passwordHooks(browser)), browser));
}

function narrowed(channel: McpChannelTransport, browser: AgentBrowser): Transport {
  const tabCalls = new Set<JSONRPCRequest['id'] | undefined>();
  const transport: Transport = {
    start: () => channel.start(),
    close: () => channel.close(),
    send(message) {
      if ('result' in message && tabCalls.delete(message.id)) browser.makeActive(browser.toolPage());
      return channel.send(withOfferedTools(message));
    },
  };

  async function call(request: JSONRPCRequest): Promise<void> {
    const name = String(request.params?.name);
    const args = isRecord(request.params?.arguments) ? request.params.arguments : {};
    const answer = (text: string, isError: boolean) =>
      channel.send({
        jsonrpc: '2.0',
        id: request.id,
        result: { content: [{ type: 'text', text }], isError },
      });

    browser.beginWork({ reads: BROWSER_READ_ONLY_TOOLS.has(name) });
    const refusal = refusalOf(name, args) ?? (await keepPasswordsWhole(browser, name, args));
    if (refusal) return answer(`### Error\n${refusal}`, true);
    // The library would only let go of the browser, and leave its tabs open.
    if (name === 'browser_close') {
      return browser.close().then(
        () => answer('The browser is closed. Opening a page starts it again.', false),
        (error: unknown) => answer(`### Error\n${firstLine(error)}`, true),
      );
    }
    if (name === 'browser_tabs') tabCalls.add(request.id);
    else browser.makeActive(browser.toolPage());
    transport.onmessage?.({ ...request, params: { name, arguments: withoutWithheld(args) } });
  }

  channel.onclose = () => transport.onclose?.();
  channel.onmessage = (message) => {
    if (!('method' in message) || message.method !== 'tools/call') return transport.onmessage?.(message);
    if ('id' in message) call(message).catch((error: unknown) => log('a tool call failed', error));
  };
  return transport;
}

/** Whoever calls: these would get round the checks of elements, passwords and websites. */
function refusalOf(name: string, args: Record<string, unknown>): string | undefined {
  if (!isOfferedBrowserTool(name)) return TOOL_NOT_AVAILABLE;
  if (opensAddress(name, args) && !(typeof args.url === 'string' && hostOfUrl(args.url)))
    return ONLY_WEB_PAGES;
  if (args.isolatedContext && args.isolatedContext !== 'default') return 'Tabs cannot be isolated here.';
  // The policy would judge the one, and the library press the other.
  if (args.target && args.startTarget) return 'Give either target, or startTarget and endTarget.';
  const targets = [args, ...formFields(args)].flatMap((holder) => REF_ARGUMENTS.map((key) => holder[key]));
  // Some models fill in every optional text, with an empty one.
  return targets.some((target) => target !== undefined && target !== '' && !isElementRef(target))
    ? 'Name the element by its ref from browser_snapshot, such as "e6". Selectors are not accepted.'
    : undefined;
}

const withoutWithheld = <Value>(record: Record<string, Value>): Record<string, Value> =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !WITHHELD_ARGUMENTS.has(key)));

function withOfferedTools(message: JSONRPCMessage): JSONRPCMessage {
  if (!('result' in message) || !Array.isArray(message.result.tools)) return message;
  const tools = (message.result.tools as Tool[])
    .filter(({ name }) => isOfferedBrowserTool(name))
    .map((tool) => ({
      ...tool,
      ...(tool.name === 'browser_snapshot' && { description: SNAPSHOT_DESCRIPTION }),
      inputSchema: narrowedSchema(tool.inputSchema),
    }));
  return { ...message, result: { tools } };
}

/** So that a model is not told of what it would be refused. */
function narrowedSchema(schema: unknown): unknown {
  if (!isRecord(schema)) return schema;
  if (schema.items) return { ...schema, items: narrowedSchema(schema.items) };
  if (!isRecord(schema.properties)) return schema;
  const properties = Object.entries(withoutWithheld(schema.properties)).map(([key, property]) => {
    const description =
      (REF_ARGUMENTS.includes(key) && REF_DESCRIPTION) || (NAME_ARGUMENTS.has(key) && NAME_DESCRIPTION);
    return [key, description ? { type: 'string', description } : narrowedSchema(property)];
  });
  return { ...schema, properties: Object.fromEntries(properties) };
}
