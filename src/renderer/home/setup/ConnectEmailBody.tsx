/*
 * Offers Gmail and Microsoft 365 as two ways to connect mail, each run as a mutation of its own.
 * Both end alike: a connection shows a toast and then answers the set-up step, while a flow that
 * ends without one does neither and leaves the step open. The dialogs of both flows are rendered
 * here, next to the buttons that start them.
 */
import { useMutation } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { useConnectEntry } from '#renderer/connections/setup/useConnectEntry.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import type { SetupBodyProps } from './setupParts.tsx';
import { useAnswer } from './useAnswer.ts';
import { INBOX_ROUTE, useGmailFirstReview } from './useGmailFirstReview.tsx';

const NOTICE_MS = 10_000;

export function ConnectEmailBody({ onResolved, exit }: SetupBodyProps) {
  const navigate = useNavigate();
  const { canUseLLM, askAgain } = useModelAccess();
  const gmail = useGmailFirstReview();
  const microsoft = useConnectEntry();
  const answer = useAnswer('connect_email', onResolved);

  const withGoogle = useMutation({
    // `askAgain` is awaited only when `canUseLLM` is false, and its result then takes that value's
    // place in `run`.
    mutationFn: async () => gmail.run(canUseLLM || (await askAgain())),
    onSuccess(isReviewing) {
      // The result has three cases: null stops here with no toast and no answer, true announces a
      // review, and false announces just the connection. A plain falsy check would lose the last
      // one.
      if (isReviewing === null) return;
      toast.success(isReviewing ? 'Gmail connected. Ivo is reviewing your inbox.' : 'Gmail connected', {
        description: isReviewing
          ? 'It drafts replies to what needs you. Nothing sends until you approve it.'
          : 'Your inbox room can review mail and draft replies.',
        duration: NOTICE_MS,
        action: { label: 'Open inbox room', onClick: () => void navigate(INBOX_ROUTE) },
      });
      answer.mutate({});
    },
    onError: ({ message }) => void toast.error(message || "Couldn't connect Google Workspace"),
  });
  const withMicrosoft = useMutation({
    mutationFn: () => microsoft.connect('microsoft-365', 'Microsoft 365', { notice: null }),
    onSuccess(isConnected) {
      if (!isConnected) return;
      toast.success('Microsoft 365 connected', {
        description: 'Ask Tavrin about your mail and calendar in chat. The inbox room reads Gmail for now.',
        duration: NOTICE_MS,
      });
      answer.mutate({});
    },
    onError: ({ message }) => void toast.error(message || "Couldn't connect Microsoft 365"),
  });

  // One flag for both buttons, so the two flows can't run side by side. It includes the answer,
  // which is still being sent after the connection has succeeded.
  const isBusy = withGoogle.isPending || withMicrosoft.isPending || answer.isPending;
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Button size="sm" variant="accent" disabled={isBusy} onClick={() => withGoogle.mutate()}>
        {withGoogle.isPending ? 'Connecting…' : 'Connect Google'}
      </Button>
      <Button size="sm" disabled={isBusy} onClick={() => withMicrosoft.mutate()}>
        {withMicrosoft.isPending ? 'Connecting…' : 'Connect Microsoft'}
      </Button>
      {exit}
      {gmail.dialog}
      {microsoft.dialog}
    </div>
  );
}
