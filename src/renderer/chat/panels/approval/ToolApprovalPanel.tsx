/*
 * Asks the owner to approve or decline a tool call, optionally after changing its arguments. The
 * current arguments come from useEditedRequest, and the card's wording, the document edit and the
 * body all derive from them, so the question follows the edits. If the edit can be put to the
 * owner inside the document, the panel shrinks to a pointer there, and that answer leads to the
 * same approve or cancel. Otherwise the full card appears, where a standing permission can be
 * given along with the approval.
 */
import { Pencil, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { z } from 'zod';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import {
  buildApprovalPresentation,
  declineLabelOf,
  questionOf,
  type ApprovalPresentation,
} from '#shared/approval/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { AnswerButton } from '../AnswerButton.tsx';
import { WrittenEarlier } from '../WrittenEarlier.tsx';
import { ChangesHint, PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';
import { ApprovalBody } from './ApprovalBody.tsx';
import { approvalPresentationContext } from './approvalPresentationContext.ts';
import { RequestOfValuesContext } from './NumberValue.tsx';
import { useDocumentEdit } from './useDocumentEdit.ts';
import { useEditedRequest } from './useEditedRequest.ts';
import { useEditorSuggestion } from './useEditorSuggestion.ts';

/** The scheduled workflow that may write to the same people by itself from then on. */
const AllowableSchema = z.object({ workflow: z.string(), people: z.array(z.string()).min(1) });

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
  // Starts unticked, so a lasting permission takes a deliberate tick and is never implied by
  // approving.
  const [standing, setStanding] = useState(false);
  const context = approvalPresentationContext(props);
  // Built from the edited arguments and not from props, so that the title, facts and confirm label
  // describe what approve would send. The context is spread last and would win over a key of the
  // same name.
  const card = buildApprovalPresentation({ toolName, args, ...context });
  const edit = useDocumentEdit(toolName, args);
  const reason = textOf(props.reason);
  const declineLabel = declineLabelOf(props);
  // A missing or malformed value, or an empty list of people, gives undefined instead of throwing;
  // the offer for a workflow is then not made.
  const allowable = AllowableSchema.safeParse(props.allowable).data;

  // After a change the recipients may differ from those named in props, so the label stops listing
  // them. Otherwise two people read as “A and B”.
  const people = isChanged ? 'exactly these people' : allowable?.people.join(' and ');
  // The offer for a workflow takes precedence over the general one for the room. With neither,
  // this is false and no checkbox is shown.
  const allows = allowable
    ? `Let “${allowable.workflow}” write to ${people} from now on without asking`
    : props.standingAllowed === true && 'Let this room do this from now on without asking';

  // Spreading false adds nothing, so a plain yes sends the action alone: editedArgs appears only
  // after a change, and standing only when ticked.
  const approve = () =>
    onSubmit({
      action: 'approve',
      ...(isChanged && { editedArgs: args }),
      ...(standing && { standing: true }),
    });
  // Has to run before the early return below, since hooks must be called in the same order on
  // every render. Accepting in the document goes through approve, so changed arguments are sent
  // from there too. A returned function means that the question is shown in the document, and also
  // serves to bring it into view.
  const showInDocument = useEditorSuggestion(edit, (isAccepted) => (isAccepted ? approve() : onCancel()));
  // The document asks in its own text, and one question is enough.
  if (showInDocument) {
    return (
      <p role="status" className="flex flex-wrap items-center gap-2 text-ui text-ink-2">
        The change waits for your answer in the document.
        <Button size="sm" onClick={showInDocument}>
          Show it
        </Button>
      </p>
    );
  }

  // Editing is offered only if some fact has a path. An unsendable request disables the approving
  // answer, while declining stays possible. The notice about new people goes once the request is
  // changed, because it was made for the original recipients. Approving everything is also
  // withdrawn during editing and for a request that forces its own confirmation.
  return (
    <PanelCard
      flag="Approval"
      tone="needs"
      variant={variant}
      eyebrow={whereTo(card)}
      title={questionOf(card)}
      meta={
        card.facts.some(({ path }) => path) && (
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
        )
      }
      hint={variant !== 'workbench' && scope === 'chat' && <ChangesHint cancelLabel={declineLabel} />}
      lead={
        allows && (
          // With the answers, of which it is a part: under a long request it would be overlooked.
          <>
            <Checkbox label={allows} checked={standing} onCheckedChange={setStanding} />
            {allowable && standing && (
              <p className="mt-0.5 ml-6">
                You will not see those messages before they go out. Anybody else still asks you. You can take
                this back under Settings › Connections.
              </p>
            )}
          </>
        )
      }
      actions={
        <>
          <AnswerButton variant="go" disabled={!request.isSendable} onClick={approve}>
            {card.confirmLabel}
          </AnswerButton>
          <AnswerButton onClick={onCancel}>{declineLabel}</AnswerButton>
          {/* It approves the requests as the agent has written them. */}
          {onApproveAll && props.forceConfirm !== true && !isChanged && !isEditing && (
            <AnswerButton variant="quiet" onClick={onApproveAll} className="order-1 ml-auto">
              Allow everything in this {scope === 'chat' ? 'answer' : scope}
            </AnswerButton>
          )}
        </>
      }
    >
      {reason && <Reason title={textOf(props.workflowApprovalTitle)} reason={reason} />}
      <WrittenEarlier at={textOf(props.writtenAt)} />
      {!isChanged && <NewPeople people={context.known?.newPeople ?? []} />}
      <RequestOfValuesContext
        value={{ args, told: context.known?.numbers ?? {}, names: context.known?.names ?? {} }}
      >
        <ApprovalBody {...{ card, request, edit }} />
      </RequestOfValuesContext>
      {isChanged && (
        <p className="flex flex-wrap items-center gap-x-1 text-small text-ink-2">
          You changed this request. What you see is what will be sent.
          <Button variant="quiet" size="sm" onClick={request.undo}>
            Undo changes
          </Button>
        </p>
      )}
    </PanelCard>
  );
}

/**
 * The first match wins: an explicit place beats the kind, and the kind beats the destination. A
 * browser call that also has a destination is therefore still described by the browser.
 */
function whereTo({ kind, destination, place }: ApprovalPresentation): string {
  if (place) return place;
  if (kind === 'browser') return 'In Tavrin’s browser';
  if (kind === 'document') return 'In Documents';
  return destination ? `Going out through ${destination}` : 'In Tavrin';
}

/** A stranger's address may look like one that the owner knows. */
const NewPeople = ({ people }: { people: readonly string[] }) =>
  people.length > 0 && (
    <p className="wrap-anywhere text-ink-2">
      New: nothing has gone to <b>{people.join(' and ')}</b> through Tavrin yet.
    </p>
  );

/** Why the owner is asked, and by which step of the workflow. */
function Reason({ title, reason }: { title: string | undefined; reason: string }) {
  // Drops a title that the reason repeats, as it already stands in bold above. With the title
  // “Send”, “Send: invoice is due” loses 4 + 2 characters, the 2 being the colon and space, and
  // leaves “invoice is due”. A reason without that prefix stays whole.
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
