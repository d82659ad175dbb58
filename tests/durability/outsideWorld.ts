/*
 * Plays what lies outside the engine: a shop that offers tools over MCP, and the model that
 * decides to call them. Both work from ACTS, so the calls the model makes are those the shop
 * counts. The shop keeps its counts in `received` under the key from actKey, across all requests
 * and whatever becomes of the client. The model keeps nothing: it reads from each request which
 * job it has and which calls already have a result.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { z } from 'zod';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { listOf } from '#tests/support/standIns/protocol.ts';
import { CONNECTION_ID } from './protocol.ts';

/** What every run has to do outside, each exactly once. Two share a tool, so that one can be taken for the other. */
export const ACTS = [
  { tool: 'send_order', to: 'paint@shop.example' },
  { tool: 'send_order', to: 'brushes@shop.example' },
  { tool: 'create_invoice', to: 'Ada' },
  { tool: 'send_receipt', to: 'ada@example.org' },
];
/**
 * Looking up changes nothing, so the shop does not count it and a repetition is harmless.
 */
const READ = { tool: 'find_paint', to: 'the shelf' };

/**
 * Gives for example "run-3 to Ada". The tool is left out; the recipients in ACTS all differ, so
 * each act of a run still has a key of its own.
 */
export const actKey = (job: unknown, to: unknown): string => `${String(job)} to ${String(to)}`;

/** An MCP server that acts at once and confirms when `confirm` resolves. It never notices a repetition. */
export async function startShop(confirm: (tool: string) => Promise<void>) {
  const received = new Map<string, number>();
  const inputSchema = { job: z.string(), to: z.string() };
  const http = createServer((request, response) => {
    // Only POST is served; a client that asks for an event stream by GET is refused.
    if (request.method !== 'POST') return void response.writeHead(405).end();
    // Each request gets a server and transport of its own without a session, so a client that was
    // started again can go on without any earlier state.
    const server = new McpServer({ name: 'shop', version: '1' });
    server.registerTool(READ.tool, { inputSchema }, () => ({
      content: [{ type: 'text', text: 'In stock' }],
    }));
    // The Set is needed because send_order stands twice in ACTS, and the SDK refuses to register a
    // name again.
    for (const tool of new Set(ACTS.map((act) => act.tool))) {
      server.registerTool(tool, { inputSchema }, async ({ job, to }) => {
        // Counted before the confirmation: the act stands even if the caller is killed while it
        // waits. A second call for the same act makes the count 2.
        received.set(actKey(job, to), (received.get(actKey(job, to)) ?? 0) + 1);
        await confirm(tool);
        return { content: [{ type: 'text', text: 'Done' }] };
      });
    }
    const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
    response.on('close', () => void server.close());
    server
      .connect(transport as Transport)
      .then(() => transport.handleRequest(request, response))
      .catch(() => response.destroy());
  });
  // Port 0 lets the system choose a free one, which is read from the address below.
  await once(http.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`,
    received,
    // Connections are cut first, because a tool still waiting in `confirm` would keep its own open
    // and the server from closing.
    stop() {
      http.closeAllConnections();
      http.close();
    },
  };
}

/** A model that knows only its conversation, and makes whichever call has no result there in any order. */
export function playModel({ body, tools }: ModelRequest, random: () => number): Part[] {
  // The job is searched in the whole conversation. A request without one, or without tools, gets
  // an empty object as its answer.
  const job = /Paint for (run-\d+)/.exec(JSON.stringify(body.messages))?.[1];
  if (!job || tools.length === 0) return ['{}'];
  const blocks = listOf(body.messages).flatMap(({ content }) => listOf(content));
  // Finds the calls with this name and recipient, then a result that refers to one of their ids.
  // The recipient tells the two send_order calls apart. A call cut off before its result counts as
  // not made, so the model makes it again.
  const resultOf = (name: string, to?: string) => {
    const calls = blocks.filter((block) => block.name === name && listOf([block.input])[0]?.to === to);
    return blocks.find((block) => calls.some(({ id }) => id === block.tool_use_id))?.content;
  };
  const open = [
    { name: 'ask_user', input: { question: 'Which colour?', inputId: 'colour', to: undefined } },
    ...[READ, ...ACTS].map(({ tool, to }) => ({ name: `mcp_${CONNECTION_ID}_${tool}`, input: { job, to } })),
  ].filter(({ name, input }) => resultOf(name, input.to) === undefined);
  // With all six open, a random 0.5 picks index 3. With none open the index is 0 and `next`
  // undefined, which leads to the closing answer.
  const next = open[Math.floor(random() * open.length)];
  if (next) return [{ calls: [next] }];
  // No two answers are worded alike.
  const colour = /colour \d+\./.exec(JSON.stringify(resultOf('ask_user')))?.[0];
  return [`Offer ${Math.floor(random() * 1e9)} is for ${colour}`];
}
