import { TRPCError as ProcedureError } from '@trpc/server';
import { appWindows, type AppWindow, type PageMessage } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { PROCEDURE_CHANNEL, readMessage } from '#shared/procedureChannel.ts';
import { callProcedure, type Request, type Router } from './callProcedure.ts';
import { noteChange } from './changesUnderWay.ts';
import { inTurn } from './inTurn.ts';
import { createReplies, type Replies } from './createReplies.ts';
import { streamReplies } from './streamReplies.ts';
import { createSubscriptionTable, type SubscriptionTable } from './subscriptionTable.ts';

const log = createLogger('procedure-channel');

let removeInstalled: (() => void) | undefined;

/**
 * Answers the procedure calls of the windows given. There is one handler at a time: the one installed
 * before stops listening, and its subscriptions end.
 */
export function createIPCHandler({
  router,
  windows = [],
}: {
  router: Router;
  windows?: readonly AppWindow[];
}): void {
  removeInstalled?.();
  const subscriptions = createSubscriptionTable();
  const removers = [
    appWindows.onMessage(PROCEDURE_CHANNEL, (message) => {
      handleMessage(message, { router, windows, subscriptions }).catch((err: unknown) =>
        log.error({ err }, 'A reply could not be sent to the window'),
      );
    }),
    ...windows.flatMap(({ contents }) => [
      contents.onNavigationStart(({ frame, isSameDocument }) => {
        if (!isSameDocument) subscriptions.end({ contentsId: contents.id, routingId: frame.routingId });
      }),
      contents.onDestroyed(() => subscriptions.end({ contentsId: contents.id })),
    ]),
  ];
  removeInstalled = () => {
    for (const remove of removers) remove();
    subscriptions.end({});
  };
}

interface Channel {
  router: Router;
  windows: readonly AppWindow[];
  subscriptions: SubscriptionTable;
}

async function handleMessage(event: PageMessage, { router, windows, subscriptions }: Channel): Promise<void> {
  const message = readMessage(event.payload);
  // Without its frame there is nobody to answer: the main frame would take the reply for its own.
  if (!event.senderFrame) return;
  const key = {
    contentsId: event.sender.id,
    routingId: event.senderFrame.routingId,
    requestId: message.id,
  };
  if (message.kind === 'stop') return subscriptions.end(key);

  const replies = createReplies(event.sender, event.senderFrame, message);
  if (!isTrustedAppSender(event, windows)) {
    return replies.error(
      new ProcedureError({
        code: 'FORBIDDEN',
        message: 'This request is available only in the application window.',
      }),
    );
  }
  if (message.kind === 'unreadable') {
    return replies.error(
      new ProcedureError({
        code: 'BAD_REQUEST',
        message: 'The window sent a request that Tavrin cannot read.',
      }),
    );
  }
  if (message.type === 'mutation') {
    const change = answer(router, message, replies);
    noteChange(change, message.dottedPath);
    return change;
  }
  // What a closed window has asked would hold up what it has changed.
  if (message.type === 'query') return answer(router, message, replies, () => event.sender.isDestroyed());
  // A window that closed meanwhile would never end what it starts now.
  if (event.sender.isDestroyed()) return;
  return subscriptions.run(key, (controller) => streamReplies(router, message, replies, controller));
}

/** Whether a message came from the main frame of one of the windows. */
function isTrustedAppSender(
  event: Pick<PageMessage, 'sender' | 'senderFrame'>,
  windows: readonly AppWindow[],
): boolean {
  try {
    const { sender, senderFrame } = event;
    if (!senderFrame || !windows.some((window) => window.contents.id === sender.id)) return false;
    const { mainFrame } = sender;
    return senderFrame.routingId === mainFrame.routingId && senderFrame.processId === mainFrame.processId;
  } catch {
    // A window that is going away no longer tells who it is.
    return false;
  }
}

async function answer(
  router: Router,
  request: Request,
  replies: Replies,
  isInVain = () => false,
): Promise<void> {
  try {
    replies.data(await inTurn(async () => (isInVain() ? undefined : callProcedure(router, request))));
  } catch (err) {
    replies.error(err);
  }
}
