/*
 * Lets tests run a tool server as a real child process against a local HTTP service. A test starts
 * the service with a function that answers each request, passes its address to the program through
 * the environment, and calls tools over standard input and output. The service records what it was
 * asked, and the program's stderr is gathered alongside. Programs that are expected to quit at
 * startup are run without a client.
 */
import { spawn } from 'node:child_process';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';

export interface ApiRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  body: string;
}

export interface ApiAnswer {
  status?: number;
  headers?: Record<string, string>;
  /** A record goes out as JSON. */
  body?: object | string | Buffer;
  /** In place of an answer. */
  connection?: 'hang' | 'drop';
}

/** A service on this computer in place of a provider's. */
export async function startApi(answer: (request: ApiRequest) => ApiAnswer | undefined) {
  // The caller gets this same array, so it goes on filling. A request is added once its body has
  // been read in full, and before it is answered.
  const requests: ApiRequest[] = [];
  const respond = async (incoming: IncomingMessage, outgoing: ServerResponse) => {
    const url = new URL(incoming.url ?? '/', 'http://localhost');
    const request = {
      method: incoming.method ?? '',
      path: decodeURIComponent(url.pathname),
      query: Object.fromEntries(url.searchParams),
      headers: incoming.headers,
      body: await text(incoming),
    };
    requests.push(request);
    // When the function returns undefined, the service answers 404 with a JSON error.
    const {
      status = 200,
      headers,
      body = '',
      connection,
    } = answer(request) ?? {
      status: 404,
      body: { error: { message: 'Not Found' } },
    };
    // Both kinds send no answer. "drop" cuts the connection at once, while "hang" leaves it open
    // until the client gives up or the service stops.
    if (connection === 'drop') outgoing.destroy();
    if (connection) return;
    const isRaw = typeof body === 'string' || Buffer.isBuffer(body);
    outgoing.writeHead(status, {
      'Content-Type': isRaw ? 'application/octet-stream' : 'application/json',
      ...headers,
    });
    outgoing.end(isRaw ? body : JSON.stringify(body));
  };
  const server = createServer((incoming, outgoing) => void respond(incoming, outgoing));
  // Port 0 lets the system choose a free one, which is known only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    // Connections left hanging would keep the server from closing, so they are cut first.
    stop: () => {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** Starts a server's program and speaks to it as any client does. */
export async function startProgram(program: string, env: Record<string, string>) {
  const transport = new StdioClientTransport({
    command: process.execPath,
    args: [fileURLToPath(new URL(`../${program}/main.ts`, import.meta.url))],
    env,
    stderr: 'pipe',
  });
  let stderr = '';
  // Attached before connecting, so that what the program writes while starting is kept too.
  transport.stderr?.on('data', (chunk: Buffer) => {
    stderr += chunk.toString();
  });
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(transport);
  return {
    client,
    stderr: () => stderr,
    async call(name: string, input: Record<string, unknown> = {}) {
      const { content, isError = false } = await client.callTool({ name, arguments: input });
      const [block] = content as { type: string; text: string }[];
      return { text: block?.text ?? '', isError };
    },
  };
}
export type Program = Awaited<ReturnType<typeof startProgram>>;

/** What a program says that does not even start. */
export async function startInVain(program: string, env: Record<string, string>): Promise<string> {
  // Resolves only when the program exits. The result joins exit code and stderr: a missing
  // variable in requiredVariable gives "1: NAME is required" and a line break.
  const entry = fileURLToPath(new URL(`../${program}/main.ts`, import.meta.url));
  const child = spawn(process.execPath, [entry], { env, stdio: ['pipe', 'ignore', 'pipe'] });
  const [said, exitCode] = await Promise.all([
    text(child.stderr),
    new Promise<number | null>((resolve) => child.on('exit', resolve)),
  ]);
  return `${exitCode}: ${said}`;
}
