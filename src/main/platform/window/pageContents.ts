import { RELAY_BINDING, RELAY_WORLD } from '#bridge/index.ts';
import type { FrameNavigation, PageContents, PageFrame } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import type { CDPSession } from './cdp.ts';
import { createListeners } from './createListeners.ts';
import type { Moment } from './createMoment.ts';
import { MOST_MESSAGE_BYTES } from './interceptRequests.ts';

const log = createLogger('window-bridge');

/** A document of the window. Its relay lives in the context; once that is gone, nothing reaches it. */
interface ShownDocument extends PageFrame {
  readonly contextId: number | null;
  url: string;
}

export interface DrivenContents {
  readonly contents: PageContents;
  /** Evaluates an expression next to the page, where the relay runs. */
  evaluate(expression: string): Promise<string | undefined>;
}

let lastId = 0;

export interface ContentsOptions {
  mainFrameId: string;
  destroyed: Moment;
  /** Whether an address is the page's own; a document of any other origin is neither heard nor told anything. */
  isOwnPage: (url: string) => boolean;
  onMessage: (channel: string, payload: unknown, senderFrame: PageFrame | null) => void;
}

/** Beyond this a message travels alone, and is measured first. */
const LONG_MESSAGE_CHARS = 20_000_000;

/** The message is written for the owner. */
class TooLargeForWindowError extends Error {
  override readonly name = 'TooLargeForWindowError';

  constructor() {
    super('This is too large for the window to show. Make it smaller, or open it in another program.');
  }
}

/** On its way to the browser it is written as JSON once more. */
const isTooLarge = (message: string): boolean =>
  message.length > MOST_MESSAGE_BYTES || Buffer.byteLength(JSON.stringify(message)) > MOST_MESSAGE_BYTES;

/** Follows the documents that a window shows, and carries messages to and from the one shown now. */
export function createPageContents(
  session: CDPSession,
  { mainFrameId, destroyed, isOwnPage, onMessage }: ContentsOptions,
): DrivenContents {
  const id = ++lastId;
  const navigations = createListeners<FrameNavigation>();
  const frames = new Map<number, PageFrame>();
  let url = 'about:blank';
  let shown: ShownDocument = frameOf(1, null);

  /** A frame keeps its ids whatever it shows, but is another object for each document. */
  function frameOf(routingId: number, contextId: number | null): ShownDocument {
    return { routingId, processId: id, contextId, url };
  }

  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === mainFrameId) url = frame.url;
  });
  session.on('Page.navigatedWithinDocument', (event) => {
    if (event.frameId !== mainFrameId) return;
    shown.url = event.url;
    navigations.call({ frame: shown, isSameDocument: true });
  });
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name !== RELAY_WORLD) return;
    const isMain = (context.auxData as { frameId: string }).frameId === mainFrameId;
    // A frame can put a document of its own in the page's place, and that one has the bridge as well.
    const isHeard = isOwnPage(`${context.origin}/`);
    const frame = frameOf(isMain ? 1 : context.id + 1, isHeard ? context.id : null);
    if (isHeard) frames.set(context.id, frame);
    if (!isMain) return;
    shown = frame;
    navigations.call({ frame: shown, isSameDocument: false });
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    frames.delete(executionContextId);
  });
  session.on('Runtime.executionContextsCleared', () => frames.clear());
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const senderFrame = frames.get(executionContextId);
    if (name !== RELAY_BINDING || !senderFrame) return;
    for (const [channel, message] of JSON.parse(payload) as [string, unknown][]) {
      onMessage(channel, message, senderFrame);
    }
  });

  async function evaluate(expression: string) {
    if (shown.contextId === null || !frames.has(shown.contextId)) return undefined;
    const { result } = await session.send('Runtime.evaluate', {
      contextId: shown.contextId,
      expression,
      silent: true,
    });
    return result.objectId;
  }

  /** Messages of this turn that have not left yet. Each delivery costs the page a script of its own. */
  let waiting: { frame: ShownDocument; messages: string[] } | null = null;
  function post(messages: string[]) {
    evaluate(`deliver(${templateOf(`[${messages.join()}]`)})`).catch((err: unknown) => {
      // The document may have gone while the message was on its way.
      log.debug({ err }, 'A message did not reach the page');
    });
  }
  function flush() {
    if (waiting?.messages.length && waiting.frame === shown) post(waiting.messages.splice(0));
  }
  function endTurn() {
    flush();
    waiting = null;
  }

  const contents: PageContents = {
    id,
    get mainFrame() {
      return shown;
    },
    isDestroyed: () => destroyed.hasHappened(),
    send(channel, payload, frame = shown) {
      const message = JSON.stringify([channel, payload]);
      if (frame !== shown || destroyed.hasHappened()) return;
      if (message.length > LONG_MESSAGE_CHARS) {
        if (isTooLarge(message)) throw new TooLargeForWindowError();
        flush();
        post([message]);
        return;
      }
      if (waiting?.frame === shown) {
        waiting.messages.push(message);
        return;
      }
      waiting = { frame: shown, messages: [message] };
      // The first does not wait for the turn's end, but takes along what is sent in the same breath.
      queueMicrotask(flush);
      setImmediate(endTurn);
    },
    onNavigationStart: navigations.add,
    onDestroyed: destroyed.listen,
  };
  return { contents, evaluate };
}

/**
 * JSON as a raw template literal: the page's engine reads a large one twice as fast as a string
 * literal, whose every quote would have to be escaped once more.
 */
function templateOf(json: string): string {
  return `String.raw\`${json.replaceAll('`', '\\u0060').replaceAll('${', '$\\u007b')}\``;
}
