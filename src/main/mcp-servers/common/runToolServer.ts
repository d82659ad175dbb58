import { Console } from 'node:console';
import { flushCompileCache } from 'node:module';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import {
  CallToolRequestSchema,
  ListToolsRequestSchema,
  type CallToolResult,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';
import { askProxyOnce } from '#main/lib/net/companyProxy.ts';
import { isOutage } from './isOutage.ts';
import type { ServerTool } from './serverTool.ts';

export interface ToolServer<Context> {
  name: string;
  /** Opens the line that says that it has started. */
  title: string;
  tools: readonly ServerTool<Context>[];
  /** What the tools of one call work with. Whatever they ask for ends with the signal. */
  contextFor(signal: AbortSignal): Context;
  errorText(error: unknown): string;
}

/** An outgoing message may carry several documents. */
const MAX_REQUEST_BYTES = 64 * 1024 * 1024;
/** The client gives a server up that sends it a line of more than 10 MB. */
const MAX_ANSWER_BYTES = 10_000_000;

/**
 * By these words the application knows an outage, whatever the provider calls it. Work then waits for its end. Unlike
 * "service unavailable" they do not say that nothing was done: a mail may have left all the same.
 */
const OUTAGE = '(gateway timeout)';

export const textResult = (text: string): CallToolResult => ({ content: [{ type: 'text', text }] });
export const errorResult = (text: string): CallToolResult => ({ ...textResult(text), isError: true });

/** Serves tools over standard input and output. */
export async function runToolServer<Context>(definition: ToolServer<Context>): Promise<void> {
  // A library that prints a warning among the answers would end the connection.
  globalThis.console = new Console(process.stderr);
  await askProxyOnce();
  const server = new Server({ name: definition.name, version: '1.0.0' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: definition.tools.map(listed) }));
  server.setRequestHandler(CallToolRequestSchema, ({ params }, { signal }) =>
    callTool(definition, params.name, params.arguments ?? {}, signal),
  );
  try {
    await server.connect(
      new StdioServerTransport(process.stdin, process.stdout, { maxBufferSize: MAX_REQUEST_BYTES }),
    );
  } catch (error) {
    exitWith(`Fatal: ${String(error)}`);
    return;
  }
  process.stderr.write(`${definition.title} MCP server started\n`);
  // For the next start. Node does so by itself only where a program ends in peace.
  flushCompileCache();
}

const listed = ({ name, description, inputSchema, isReadOnly }: ServerTool<never>): Tool => ({
  name,
  description,
  inputSchema: inputSchema as Tool['inputSchema'],
  annotations: { readOnlyHint: isReadOnly, destructiveHint: false },
});

async function callTool<Context>(
  { tools, contextFor, errorText }: ToolServer<Context>,
  name: string,
  input: unknown,
  signal: AbortSignal,
): Promise<CallToolResult> {
  try {
    const tool = tools.find((candidate) => candidate.name === name);
    if (!tool) throw new Error(`There is no tool named ${name}`);
    const answer = await tool.run(input, contextFor(signal));
    const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
    if (Buffer.byteLength(JSON.stringify(text)) > MAX_ANSWER_BYTES) {
      throw new Error('The answer is too large to pass on. Ask for less at a time.');
    }
    return textResult(text);
  } catch (error) {
    const text = errorText(error);
    return errorResult(isOutage(error) ? `${text} ${OUTAGE}` : text);
  }
}

/** A variable without which a server cannot start; null once the program is on its way out. */
export function requiredVariable(name: string): string | null {
  const value = process.env[name];
  if (value) return value;
  exitWith(`${name} is required`);
  return null;
}

/** Leaves once the line is written: a pipe may take it later. */
function exitWith(line: string): void {
  process.exitCode = 1;
  process.stderr.write(`${line}\n`, () => process.exit(1));
}
