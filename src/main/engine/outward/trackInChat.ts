import { redactValue } from '#main/runtime/index.ts';
import { idempotencyText } from '#shared/canonicalJson.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import {
  chatSendStream,
  isSendRecorded,
  listPendingInChat,
  noteTold,
  readSendState,
  recordSendCommitted,
  reopenSend,
  withdrawPendingSend,
  type SendKey,
  type SendState,
} from './sendRecords.ts';
import {
  amountsIn,
  type Doubts,
  doubtsAbout,
  guarded,
  hash,
  metaOf,
  type NamedCall,
  type SendTracker,
  wasDone,
} from './sendTracker.ts';

const keyIn = (chatId: string, tool: string, input: ToolArgs): SendKey => ({
  stream: chatSendStream(chatId),
  keyHash: hash(tool, idempotencyText(input)),
});

/** What this chat may have done already of what a call would do. */
export const doubtsInChat = (
  call: NamedCall,
  workspaceId: string,
  chatId: string,
  key = keyIn(chatId, call.qualifiedName, call.input),
): Doubts =>
  doubtsAbout(call, key, {
    work: 'chat',
    pending: listPendingInChat(workspaceId, chatId),
    wasSeen: ({ isTold }) => isTold,
  });

/** In a chat the owner himself may want the same once more, so he only has to know. */
export function trackInChat(call: ConnectionCall, options: DispatchOptions, chatId: string): SendTracker {
  const { qualifiedName: tool, sideEffect } = call;
  const { workspaceId, secrets } = options;
  const stream = chatSendStream(chatId);
  const keyOf = (input: ToolArgs) => keyIn(chatId, tool, redactValue(input, secrets));
  const key = keyOf(call.input);
  const { inDoubt, warning } = doubtsInChat(call, workspaceId, chatId, key);
  let sent: SendKey | undefined;
  let before: SendState | undefined;

  const earlier = (): SendTracker['earlier'] => {
    if (warning) return { repeats: warning };
    return isSendRecorded(workspaceId, key)
      ? {
          repeats: 'Exactly this was sent from this chat before, or may have been. Approve to send it again.',
        }
      : undefined;
  };
  return {
    earlier: earlier(),
    handOver(input) {
      if (sent) return;
      sent = keyOf(input);
      before = readSendState(workspaceId, sent);
      for (const { keyHash, addressee, amounts } of inDoubt) {
        // For the same amount he has decided about it. After that only the very same is asked about again.
        const isSettled = !addressee && (amounts === '' || amounts === amountsIn(input));
        if (isSettled) recordSendCommitted(workspaceId, { stream, keyHash }, { tool });
        else noteTold(workspaceId, { stream, keyHash });
      }
      reopenSend(workspaceId, sent, metaOf(call, input, options));
    },
    settle(result) {
      const ended = sent;
      if (!ended) return;
      const isDone = wasDone(result);
      // A failure leaves an earlier one like it in doubt.
      if (isDone === undefined || (!isDone && before === 'pending')) return;
      // Only messages are asked about once more after they have left.
      const isKept = isDone ? sideEffect === 'external_send' : before === 'committed';
      guarded(() =>
        isKept ? recordSendCommitted(workspaceId, ended, { tool }) : withdrawPendingSend(workspaceId, ended),
      );
    },
  };
}
