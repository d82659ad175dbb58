import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { anthropicMessages } from './anthropic.ts';
import { gemini } from './gemini.ts';
import { objectTo } from './objections.ts';
import { openaiChat } from './openaiChat.ts';
import { openaiResponses } from './openaiResponses.ts';
import { withoutNotes, type Json, type Protocol, type Question, type Refusal } from './protocol.ts';
import { toScript, type Failure, type Interruption, type Part } from './script.ts';

export type { Part, Usage } from './script.ts';

const protocols = [anthropicMessages, openaiChat, openaiResponses, gemini];

export interface ModelRequest extends Question {
  vendor: Protocol['vendor'];
  key: string | undefined;
  headers: IncomingMessage['headers'];
  /** As the client sent it. */
  body: Json;
  /** The client left before the answer was complete. */
  abandoned: boolean;
}

export interface ModelStandIns {
  /** The vendors' own client libraries find the stand-ins by these environment variables. */
  env: Record<string, string>;
  baseUrls: Record<Protocol['vendor'], string>;
  requests: ModelRequest[];
  /** Says what the next request gets that no earlier reply is waiting for. */
  reply(...parts: Part[]): void;
  /** Begins anew, for the next test: its first request is not to get what an earlier one never came for. */
  forget(): void;
  stop(): Promise<void>;
}

interface Options {
  /** Answers every request that no reply was scripted for. */
  answer?: (request: ModelRequest) => Part[];
  /** Scripted replies wait for an agent's turn. What Tavrin asks by itself after one, without tools, takes none. */
  repliesForTurns?: boolean;
}

const defaultRetryAfter = 1;

function isFailure(interruption: Interruption): interruption is Failure {
  return 'fail' in interruption;
}

/** Waits as the script says. False when nothing may follow. */
async function interrupt(interruption: Interruption, response: ServerResponse): Promise<boolean> {
  if ('pause' in interruption) {
    const { pause } = interruption;
    await (typeof pause === 'number' ? wait(pause) : pause);
    return !response.destroyed;
  }
  // What was written before still arrives.
  if ('drop' in interruption) response.socket?.destroySoon();
  return false;
}

function refuse(response: ServerResponse, { status, body, headers }: Refusal): void {
  response.writeHead(status, { 'Content-Type': 'application/json', ...headers }).end(JSON.stringify(body));
}

async function send(
  response: ServerResponse,
  protocol: Protocol,
  request: ModelRequest,
  parts: Part[],
  nextId: () => string,
) {
  const refusalOf = ({ fail, retryAfter = defaultRetryAfter }: Failure) => protocol.refuse(fail, retryAfter);
  const script = toScript(parts, request.body, nextId);

  // Until something has been said, the answer has no status yet and can still be a refusal.
  let silent = 0;
  for (const block of script.blocks) {
    if (block.type !== 'interruption') break;
    silent++;
    if (isFailure(block.interruption)) return refuse(response, refusalOf(block.interruption));
    if (!(await interrupt(block.interruption, response))) return;
  }

  response.writeHead(200, {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-cache',
  });
  for (const frame of protocol.write(
    { ...script, blocks: script.blocks.slice(silent) },
    request,
    request.body,
  )) {
    if (typeof frame === 'string') {
      // One after the other, so that each piece travels by itself.
      await new Promise((written) => void response.write(frame, written));
    } else if (isFailure(frame)) {
      response.end(protocol.breakOff(refusalOf(frame)));
      return;
    } else if (!(await interrupt(frame, response))) return;
  }
  response.end();
}

/** Model vendors on loopback that speak the real protocols and say what the test tells them to. */
export async function startModelStandIns({
  answer,
  repliesForTurns = false,
}: Options = {}): Promise<ModelStandIns> {
  const requests: ModelRequest[] = [];
  const replies: Part[][] = [];
  let callCount = 0;

  async function handle(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, vendor, path = ''] = /^\/(\w+)(\/[^?]*)/.exec(incoming.url ?? '') ?? [];
    const protocol = protocols.find((candidate) => candidate.vendor === vendor && candidate.path.test(path));
    if (incoming.method !== 'POST' || !protocol) {
      response.writeHead(404).end('No model is stood in for here');
      return;
    }
    const body = (await json(incoming)) as Json;
    // A busy computer reads some requests only when nobody waits for their answers any more.
    await nextTurn();
    if (response.destroyed) return;
    const question = protocol.readQuestion(body, path);
    const request: ModelRequest = {
      ...question,
      prompt: withoutNotes(question.prompt),
      vendor: protocol.vendor,
      key: protocol.readKey(incoming.headers as Record<string, string | undefined>),
      headers: incoming.headers,
      body,
      abandoned: false,
    };
    requests.push(request);
    response.on('close', () => (request.abandoned = !response.writableFinished));

    const streamed = protocol.vendor === 'google' || body.stream === true;
    if (!request.key) return refuse(response, protocol.refuse('invalidKey', 0));
    const objection = objectTo[protocol.vendor](body);
    if (objection) return refuse(response, protocol.refuse('unscripted', 0, objection));
    const reply = streamed && (request.tools.length > 0 || !repliesForTurns) ? replies.shift() : undefined;
    const parts = streamed ? (reply ?? answer?.(request)) : undefined;
    await send(response, protocol, request, parts ?? [{ fail: 'unscripted' }], () => `call_${++callCount}`);
  }

  const server = createServer((incoming, response) => {
    handle(incoming, response).catch((error: unknown) => {
      console.error(error);
      response.destroy();
    });
  });
  // A client that comes back to an idle connection just as it is closed would see it break.
  server.keepAliveTimeout = 0;
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const baseUrls = {
    anthropic: `${origin}/anthropic`,
    openai: `${origin}/openai/v1`,
    google: `${origin}/google`,
  };

  return {
    baseUrls,
    env: {
      ANTHROPIC_BASE_URL: baseUrls.anthropic,
      ANTHROPIC_API_KEY: 'stand-in-key',
      OPENAI_BASE_URL: baseUrls.openai,
      OPENAI_API_KEY: 'stand-in-key',
      GOOGLE_GEMINI_BASE_URL: baseUrls.google,
      GEMINI_API_KEY: 'stand-in-key',
    },
    requests,
    reply: (...parts) => void replies.push(parts),
    forget() {
      requests.length = 0;
      replies.length = 0;
    },
    async stop() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
