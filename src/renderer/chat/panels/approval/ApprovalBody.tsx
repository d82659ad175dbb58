import type { ApprovalPresentation } from '#shared/approval/index.ts';
import { updateApprovalArgAtPath } from '../../model/changes/approvalArgs.ts';
import { ApprovalRequestFields } from './ApprovalRequestFields.tsx';
import { BrowserApprovalBody } from './BrowserApprovalBody.tsx';
import { DocumentCreateApprovalBody, documentPreview } from './DocumentCreateApprovalBody.tsx';
import type { DocumentEdit } from './documentEdit.ts';
import { DocumentEditApprovalBody } from './DocumentEditApprovalBody.tsx';
import { FinancialApprovalBody } from './FinancialApprovalBody.tsx';
import { MailboxActionApprovalBody } from './MailboxActionApprovalBody.tsx';
import { RawRequestDisclosure } from './RawRequestDisclosure.tsx';
import { SlideEditApprovalBody } from './SlideEditApprovalBody.tsx';
import { isSlideEditArgs, unwrapSlideEditArgs } from './slideOperations.ts';
import type { EditedRequest } from './useEditedRequest.ts';
import { VendorApprovalBody } from './VendorApprovalBody.tsx';

interface ApprovalBodyProps {
  toolName: string;
  card: ApprovalPresentation;
  request: EditedRequest;
  /** Given when the request changes a document's blocks. */
  edit: DocumentEdit | undefined;
  /** The document as it is stored now. */
  content: string | undefined;
  reason: string | undefined;
}

/** What a request does, shown in the way that fits its kind. */
export function ApprovalBody({ toolName, card, request, edit, content, reason }: ApprovalBodyProps) {
  const { args, isEditing } = request;
  if (isEditing) {
    return (
      <>
        <ApprovalRequestFields
          editing
          args={args}
          onChange={(path, value) =>
            request.change((current) => updateApprovalArgAtPath(current, path, value))
          }
          onValidityChange={request.setValidity}
        />
        {request.error && (
          <p role="alert" className="text-small text-failed-ink">
            {request.error}
          </p>
        )}
      </>
    );
  }
  if (edit) return <DocumentEditApprovalBody edit={edit} content={content} />;
  if (isSlideEditArgs(toolName, args)) {
    return <SlideEditApprovalBody edit={unwrapSlideEditArgs(toolName, args)} />;
  }
  switch (card.kind) {
    case 'browser':
      return <BrowserApprovalBody presentation={card} reason={reason} />;
    case 'financial':
      return (
        <>
          <p className="text-ink-2">{card.consequence}</p>
          <FinancialApprovalBody financial={card.financial} args={args} />
        </>
      );
    case 'mailbox':
      return <MailboxActionApprovalBody mailbox={card.mailbox} args={args} />;
    case 'document':
      return (
        <DocumentCreateApprovalBody
          name={card.document.name}
          preview={documentPreview(args, card.document.type)}
          consequence={card.consequence}
        />
      );
    case 'vendor':
      return <VendorApprovalBody card={card} request={request} />;
    case 'request':
      return (
        <>
          <p className="text-ink-2">{card.consequence}</p>
          <ApprovalRequestFields args={args} />
          <RawRequestDisclosure args={args} />
        </>
      );
  }
}
