import { ExternalLink, Reply, type LucideIcon } from 'lucide-react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { SourceLink } from '#shared/schemas/sourceLink.ts';
import { extractSourceLinks } from '#shared/sourceLinks.ts';

/** One of the small things to do with a result. */
export const ActionButton = ({
  icon: Icon,
  label,
  ...rest
}: ButtonProps & { icon: LucideIcon; label: string }) => (
  <Button variant="quiet" size="sm" {...rest}>
    {!rest.pending && <Icon />}
    {label}
  </Button>
);

const ReplyButton = ({ link, ...rest }: ButtonProps & { link: SourceLink }) => (
  <ActionButton icon={Reply} label={`Reply in ${link.kind === 'gmail' ? 'Gmail' : 'Slack'}`} {...rest} />
);

/** Opens the conversation that a result came from or went to. */
export function SourceLinkChip({ link }: { link: SourceLink }) {
  const open = api.runs.openSourceLink.useMutation({ onError: toastError });
  return (
    <Button
      size="sm"
      title={link.url}
      className="max-w-full"
      disabled={open.isPending}
      onClick={() => open.mutate({ url: link.url })}
    >
      <ExternalLink />
      <span className="truncate leading-normal">{link.label}</span>
    </Button>
  );
}

/** Has a reply drafted in the run's first conversation. Nothing is sent before the owner has read it. */
export function DraftReplyButton({ run }: { run: { id: string; outputs?: unknown } }) {
  const { runs } = api.useUtils();
  const draft = api.runs.draftReply.useMutation({
    onSuccess() {
      void runs.list.invalidate();
      void runs.listPending.invalidate();
      toast.success('Draft reply queued — review it in Needs you');
    },
    onError: toastError,
  });
  const [sourceLink] = extractSourceLinks(run.outputs);
  if (!sourceLink) return null;
  return (
    <ReplyButton
      link={sourceLink}
      pending={draft.isPending}
      onClick={() => draft.mutate({ runId: run.id, sourceLink })}
    />
  );
}
