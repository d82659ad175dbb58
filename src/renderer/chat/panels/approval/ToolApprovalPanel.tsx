import { Pencil, TriangleAlert } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useMemo, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { buildApprovalPresentation, type ApprovalPresentation } from '#shared/approval/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { AnswerButton } from '../AnswerButton.tsx';
import { ChangesHint, PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';
import { ApprovalBody } from './ApprovalBody.tsx';
import { approvalPresentationContext } from './approvalPresentationContext.ts';
import { documentEditOf, type DocumentEdit } from './DocumentEditApprovalBody.tsx';
import { useEditedRequest } from './useEditedRequest.ts';

/** A tool call that waits for the owner's yes. It can be changed first, and what shows is what is sent. */
export function ToolApprovalPanel({
  props,
  variant,
  onSubmit,
  onCancel,
  onApproveAll,
  scope = 'chat',
}: PanelProps) {
  const toolName = typeof props.toolName === 'string' ? props.toolName : '';
  const request = useEditedRequest(props);
  const { args, isChanged, isEditing } = request;
  const [standing, setStanding] = useState(false);
  const card = buildApprovalPresentation({ toolName, args, ...approvalPresentationContext(props) });
  const edit = useMemo(() => documentEditOf(toolName, args), [toolName, args]);
  const documentId = edit?.artifactId;
  const { data: document } = api.artifacts.getById.useQuery(
    { id: documentId ?? '' },
    // The agent may have changed it a moment ago.
    { enabled: documentId !== undefined, staleTime: 0 },
  );
  const reason = textOf(props.reason);

  const approve = () =>
    onSubmit({
      action: 'approve',
      ...(isChanged && { editedArgs: args }),
      ...(standing && { standing: true }),
    });
  useEditorSuggestion(edit, (isAccepted) => (isAccepted ? approve() : onCancel()));

  return (
    <PanelCard
      flag="Approval"
      tone="needs"
      variant={variant}
      eyebrow={whereTo(card)}
      title={card.title}
      meta={
        <Button
          variant="quiet"
          size="sm"
          aria-pressed={isEditing}
          onClick={request.toggleEditing}
          className="-my-1.5 -mr-1.5"
        >
          {!isEditing && <Pencil />}
          {isEditing ? 'Done' : 'Edit'}
        </Button>
      }
      hint={variant !== 'workbench' && scope === 'chat' && <ChangesHint cancelLabel="Not now" />}
      actions={
        <>
          <AnswerButton variant="go" disabled={!request.isSendable} onClick={approve}>
            {card.confirmLabel}
          </AnswerButton>
          <AnswerButton onClick={onCancel}>Not now</AnswerButton>
          {/* It approves the requests as the agent has written them. */}
          {onApproveAll && props.forceConfirm !== true && !isChanged && !isEditing && (
            <AnswerButton variant="quiet" onClick={onApproveAll}>
              Approve all in this {scope}
            </AnswerButton>
          )}
        </>
      }
    >
      {reason && (card.kind !== 'browser' || isEditing) && (
        <Reason title={textOf(props.workflowApprovalTitle)} reason={reason} />
      )}
      <ApprovalBody
        {...{ toolName, card, request, edit, reason }}
        content={document?.draftContent ?? document?.content}
      />
      {isChanged && (
        <p className="flex flex-wrap items-center gap-x-1 text-small text-ink-2">
          You changed this request. What you see is what will be sent.
          <Button variant="quiet" size="sm" onClick={request.undo}>
            Undo changes
          </Button>
        </p>
      )}
      {props.standingAllowed === true && (
        <Checkbox
          label="Let this room do this from now on without asking"
          checked={standing}
          onCheckedChange={setStanding}
        />
      )}
    </PanelCard>
  );
}

function whereTo({ kind, destination }: ApprovalPresentation): string {
  if (kind === 'browser') return 'In Tavrin’s browser';
  if (kind === 'document') return 'In Documents';
  return destination ? `Going out through ${destination}` : 'In Tavrin';
}

/** Why the owner is asked, and by which step of the workflow. */
function Reason({ title, reason }: { title: string | undefined; reason: string }) {
  const text = title && reason.startsWith(`${title}: `) ? reason.slice(title.length + 2) : reason;
  return (
    <p className="flex gap-2">
      <TriangleAlert className="mt-px text-needs-ink" />
      <span className="min-w-0 wrap-anywhere whitespace-pre-line">
        {title && <b className="block">{title}</b>}
        <span className="block first-letter:uppercase">{text}</span>
      </span>
    </p>
  );
}

/** Shows a pending edit in its document too, when that is open, and takes the answer that is given there. */
function useEditorSuggestion(edit: DocumentEdit | undefined, onAnswer: (accepted: boolean) => void): void {
  const approvalId = useId();
  const answer = useEffectEvent(onAnswer);
  useEffect(() => {
    if (!edit?.artifactId) return undefined;
    const onAction = (event: Event) => {
      const detail: unknown = event instanceof CustomEvent ? event.detail : undefined;
      if (isRecord(detail) && detail.approvalId === approvalId) answer(detail.action === 'accept');
    };
    window.addEventListener('copilot-edit-action', onAction);
    window.dispatchEvent(new CustomEvent('copilot-edit-propose', { detail: { approvalId, ...edit } }));
    return () => {
      window.removeEventListener('copilot-edit-action', onAction);
      window.dispatchEvent(new CustomEvent('copilot-edit-clear'));
    };
  }, [edit, approvalId]);
}
