import { keepPreviousData } from '@tanstack/react-query';
import { useState, type ReactNode } from 'react';
import { EmailFrame } from '#renderer/cards/email/EmailFrame.tsx';
import { EmailTextFold } from '#renderer/cards/email/EmailTextFold.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';

const WHY_HELD = {
  unverified: 'Images are hidden: Gmail could not verify this sender.',
  unsorted: 'Images are hidden: this email has not been checked yet.',
  suspicious: 'Images are hidden: this email looks suspicious.',
};
const HELD = 'Images are hidden, so the sender can’t tell that you opened this.';

interface InboxOriginalEmailProps {
  workspaceId: string;
  rowId: string;
  /** Shown when Gmail gives nothing better. */
  fallbackText: string | null;
  senderName: string | null;
}

export const LoadingEmail = () => (
  <p role="status" className="text-ui text-ink-3">
    Loading the email…
  </p>
);

const Note = ({ text, role, children }: { text: string; role?: 'alert'; children?: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-small text-ink-3">
    <p role={role} className="wrap-anywhere">
      {text}
    </p>
    {children}
  </div>
);

/** A row's mail as it was sent. Keyed, so that "Show images" on one mail never passes to the next. */
export const InboxOriginalEmail = (props: InboxOriginalEmailProps) => (
  <Original key={props.rowId} {...props} />
);

function Original({ workspaceId, rowId, fallbackText, senderName }: InboxOriginalEmailProps) {
  const [images, setImages] = useState(false);
  const [imageFailed, setImageFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const { inbox } = api.useUtils();
  const original = api.inbox.original.useQuery(
    { workspaceId, rowId, images },
    // The main process keeps it. A copy here would outlive the addresses of its images.
    { gcTime: 0, staleTime: Infinity, retry: false, placeholderData: keepPreviousData },
  );
  const link = api.inbox.openLink.useMutation({ onError: toastError });
  const always = api.inbox.imageSender.useMutation({
    onSuccess: () => Promise.all([inbox.original.invalidate(), inbox.learned.invalidate()]),
    onError: toastError,
  });
  const openLink = (url: string) => link.mutate({ workspaceId, url });

  async function reload() {
    await original.refetch();
    setImageFailed(false);
    setAttempt(attempt + 1);
  }
  const tryAgain = (
    <Button size="sm" pending={original.isFetching} onClick={() => void reload()}>
      Try again
    </Button>
  );

  if (original.isPending) return <LoadingEmail />;
  const view = original.data;
  if (view?.kind !== 'html') {
    const text = view?.kind === 'text' ? view.text : fallbackText;
    return (
      <div className="space-y-2">
        {original.error && (
          <Note role="alert" text={original.error.message}>
            {tryAgain}
          </Note>
        )}
        {view?.kind === 'gone' && <Note text="This email is no longer in Gmail." />}
        {view?.kind === 'none' && !text && (
          <Note text="Nothing of this email can be shown here. Open it in Gmail." />
        )}
        {text && <EmailTextFold text={text} onOpenLink={openLink} />}
      </div>
    );
  }

  const { sender } = view;
  return (
    <div className="space-y-2">
      {view.remoteImages > 0 && !view.imagesShown && (
        <Note text={view.alwaysHeld ? WHY_HELD[view.alwaysHeld] : HELD}>
          <Button size="sm" pending={original.isPlaceholderData} onClick={() => setImages(true)}>
            Show images
          </Button>
          {view.canAlways && sender && (
            <Button
              size="sm"
              variant="quiet"
              title={sender}
              pending={always.isPending}
              onClick={() => always.mutate({ workspaceId, address: sender, always: true })}
            >
              Always show from this sender
            </Button>
          )}
        </Note>
      )}
      {imageFailed && view.imagesShown && <Note text="Some images could not load.">{tryAgain}</Note>}
      <EmailFrame
        key={attempt}
        document={view.document}
        title={senderName ? `Email from ${senderName}` : 'Email'}
        onOpenLink={openLink}
        onImageFailed={() => setImageFailed(true)}
      />
    </div>
  );
}
