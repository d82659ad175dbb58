import { EmailHeader, emailTime } from '#renderer/cards/email/EmailHeader.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { InboxOriginalEmail, LoadingEmail } from './InboxOriginalEmail.tsx';

interface InboxLineEmailProps {
  workspaceId: string;
  rowId: string;
  gmailUrl: string | null;
}

/** The mail of one line, under its sender and time. */
export function InboxLineEmail({ workspaceId, rowId, gmailUrl }: InboxLineEmailProps) {
  const { data: email, isError, refetch } = api.inbox.email.useQuery({ workspaceId, rowId });
  const openGmail = api.runs.openSourceLink.useMutation({ onError: toastError });
  if (isError) {
    return (
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-ui">
        <p role="alert" className="text-failed-ink">
          This email could not load.
        </p>
        <Button size="sm" onClick={() => void refetch()}>
          Try again
        </Button>
      </div>
    );
  }
  if (!email) return <LoadingEmail />;
  return (
    <div className="space-y-2">
      <EmailHeader
        sender={email.from}
        time={emailTime(email.receivedAt)}
        onOpenGmail={gmailUrl ? () => openGmail.mutate({ url: gmailUrl }) : undefined}
      />
      <InboxOriginalEmail
        workspaceId={workspaceId}
        rowId={rowId}
        fallbackText={email.text}
        senderName={email.from}
      />
    </div>
  );
}
