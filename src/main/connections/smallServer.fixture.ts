import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Writes the program of an MCP server that starts at once, where many servers are started and none is what a
 * test is about. `answer` is the source of a function of a tool's name and input; what it throws is answered
 * as an error of the protocol.
 */
export function writeSmallServer(
  folder: string,
  tools: (string | { name: string; annotations: object })[] = ['echo'],
  answer = '(name, input) => input',
): string {
  const program = join(folder, 'small-server.mjs');
  writeFileSync(
    program,
    `import { createInterface } from 'node:readline';
const answer = ${answer};
const tools = ${JSON.stringify(tools.map((tool) => ({ ...(typeof tool === 'string' ? { name: tool } : tool), inputSchema: { type: 'object' } })))};
const serverInfo = { name: 'small', version: '1' };
const methods = {
  initialize: ({ protocolVersion }) => ({ protocolVersion, capabilities: { tools: { listChanged: true } }, serverInfo }),
  'tools/list': () => ({ tools }),
  'tools/call': ({ name, arguments: input }) => ({
    content: [{ type: 'text', text: JSON.stringify(answer(name, input)) }],
  }),
};
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  let reply;
  try {
    reply = { result: methods[method]?.(params) ?? {} };
  } catch ({ code = -32603, message }) {
    reply = { error: { code, message } };
  }
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...reply }));
});
`,
  );
  return program;
}
