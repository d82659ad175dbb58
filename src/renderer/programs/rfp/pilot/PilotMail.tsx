import { EmailFrame } from '#renderer/cards/email/EmailFrame.tsx';
import { isUrl } from '#renderer/chat/results/ExternalLink.tsx';
import { localTime, Note, PaneLoading, Problem } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';

/** A new window of the page goes to the owner's browser. */
function openLink(url: string): void {
  if (isUrl(url)) window.open(url, '_blank', 'noopener');
}

interface PilotMailProps {
  workspaceId: string;
  /** Of a mail that was written; without it, the summary that would go out now. */
  deliveryId?: string | undefined;
  onClose: () => void;
}

/** A mail of the pilot, as its reader sees it. */
export function PilotMail({ workspaceId, deliveryId, onClose }: PilotMailProps) {
  const fresh = { staleTime: 0, gcTime: 0 };
  const sent = api.rfp.sentEmailPilotMail.useQuery(
    { workspaceId, deliveryId: deliveryId ?? '' },
    { ...fresh, enabled: deliveryId !== undefined },
  );
  const preview = api.rfp.previewEmailPilotDigest.useQuery(
    { workspaceId },
    { ...fresh, enabled: deliveryId === undefined },
  );
  const { data, error } = deliveryId === undefined ? preview : sent;
  const html = data && 'html' in data ? data.html : undefined;
  const about = sent.data ? `To ${sent.data.to}, ${localTime(sent.data.at)}` : undefined;
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={data?.subject ?? (deliveryId ? 'Email' : 'The next summary')}
      description={about}
      className="max-w-176"
      // It gets the focus, from which Escape closes: from inside the mail it would not.
      actions={<Button onClick={onClose}>Done</Button>}
    >
      {!data && !error && <PaneLoading />}
      <Problem of={error} />
      {html && (
        <EmailFrame
          document={html}
          title={data?.subject ?? 'Email'}
          onOpenLink={openLink}
          onImageFailed={() => {}}
        />
      )}
      {data && 'reason' in data && <Note>{data.reason}</Note>}
      {html === '' && <Note>The text of this email is not kept, since it held a code.</Note>}
    </Dialog>
  );
}
