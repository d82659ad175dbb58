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
  doubtsAbout,
  guarded,
  hash,
  hasSucceeded,
  mayHaveBeenDone,
  metaOf,
  type SendTracker,
  warning,
} from './sendTracker.ts';

/** In a chat the owner himself may want the same once more, so he only has to know. */
export function trackInChat(call: ConnectionCall, options: DispatchOptions, chatId: string): SendTracker {
  const { qualifiedName: tool, sideEffect } = call;
  const { workspaceId, secrets } = options;
  const stream = chatSendStream(chatId);
  const keyOf = (input: ToolArgs): SendKey => ({
    stream,
    keyHash: hash(tool, idempotencyText(redactValue(input, secrets))),
  });
  const key = keyOf(call.input);
  const inDoubt = doubtsAbout(call, key, listPendingInChat(workspaceId, chatId), ({ isTold }) => isTold);
  let sent: SendKey | undefined;
  let before: SendState | undefined;

  const earlier = (): SendTracker['earlier'] => {
    if (inDoubt.length > 0) return { repeats: warning(call, key, inDoubt, 'chat') };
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
      for (const { keyHash, addressee } of inDoubt) {
        // Where nobody is named, the owner's answer has settled it: only the very same is asked about again.
        if (addressee) noteTold(workspaceId, { stream, keyHash });
        else recordSendCommitted(workspaceId, { stream, keyHash }, { tool });
      }
      reopenSend(workspaceId, sent, metaOf(call, input, options));
    },
    settle(result) {
      const ended = sent;
      if (!ended) return;
      const isDone = hasSucceeded(result);
      // Then an earlier one like it is still in doubt.
      if (!isDone && (before === 'pending' || mayHaveBeenDone(result))) return;
      // Only messages are asked about once more after they have left.
      const isKept = isDone ? sideEffect === 'external_send' : before === 'committed';
      guarded(() =>
        isKept ? recordSendCommitted(workspaceId, ended, { tool }) : withdrawPendingSend(workspaceId, ended),
      );
    },
  };
}
