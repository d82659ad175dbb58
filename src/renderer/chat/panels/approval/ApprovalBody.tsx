import { MailOpen, Monitor, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Letter } from '#renderer/ui/Letter.tsx';
import {
  withVendorName,
  type ApprovalPresentation,
  type MailboxActionSummary,
} from '#shared/approval/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { updateApprovalArgAtPath } from '../../model/changes/approvalArgs.ts';
import { RawRequestDisclosure } from '../../results/RawValue.tsx';
import { ApprovalRequestFields } from './ApprovalRequestFields.tsx';
import { DocumentEditApprovalBody, type DocumentEdit } from './DocumentEditApprovalBody.tsx';
import { FinancialApprovalBody } from './FinancialApprovalBody.tsx';
import { SlideEditApprovalBody } from './SlideEditApprovalBody.tsx';
import { isSlideEditArgs, unwrapSlideEditArgs } from './slideOperations.ts';
import type { EditedRequest } from './useEditedRequest.ts';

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

interface MailboxActionApprovalBodyProps {
  mailbox: MailboxActionSummary;
  args: Record<string, unknown>;
}

const MailboxActionApprovalBody = ({ mailbox: { title, detail }, args }: MailboxActionApprovalBodyProps) => (
  <div className="space-y-3">
    <div className="flex gap-3">
      <span className="grid size-9 shrink-0 place-items-center rounded-full bg-selected text-accent-ink">
        <MailOpen />
      </span>
      <div className="min-w-0">
        <p className="font-medium">{title}</p>
        <p className="text-small text-ink-2">{detail}</p>
      </div>
    </div>
    <RawRequestDisclosure args={args} />
  </div>
);

interface VendorApprovalBodyProps {
  card: Extract<ApprovalPresentation, { kind: 'vendor' }>;
  request: EditedRequest;
}

/** A new vendor, with the one field that is often misspelt ready to be changed. */
function VendorApprovalBody({
  card: { vendorName, consequence },
  request: { args, change, error },
}: VendorApprovalBodyProps) {
  const [typed, setTyped] = useState({ text: vendorName, vendorName });
  // Changed from outside, not by what was typed here.
  if (typed.vendorName !== vendorName) setTyped({ text: vendorName, vendorName });
  return (
    <>
      <Field label="Vendor name" error={error} className="max-w-80">
        <Input
          value={typed.text}
          onChange={({ target: { value: text } }) => {
            setTyped({ text, vendorName: text.trim() || vendorName });
            change((current) => withVendorName(current, text));
          }}
        />
      </Field>
      <p className="text-ink-2">{consequence}</p>
      <RawRequestDisclosure args={args} />
    </>
  );
}

const MAX_CHARS = 600;
/** Their content is data, not text to read. */
const WITHOUT_PREVIEW = new Set(['slides', 'spreadsheet', 'html']);

/** How the document that a request creates begins. */
function documentPreview(args: Record<string, unknown>, type: string): string | undefined {
  if (WITHOUT_PREVIEW.has(type)) return undefined;
  const text = isRecord(args.payload) ? textOf(args.payload.content) : undefined;
  return text && text.length > MAX_CHARS ? `${text.slice(0, MAX_CHARS).trimEnd()}…` : text;
}

interface DocumentCreateApprovalBodyProps {
  name: string;
  preview: string | undefined;
  consequence: string;
}

const DocumentCreateApprovalBody = ({ name, preview, consequence }: DocumentCreateApprovalBodyProps) => (
  <div className="space-y-3">
    <p className="font-medium wrap-anywhere">{name}</p>
    {preview && <Letter className="max-h-60 text-body">{preview}</Letter>}
    <p className="text-small text-ink-2">{consequence}</p>
  </div>
);

interface BrowserApprovalBodyProps {
  presentation: Extract<ApprovalPresentation, { kind: 'browser' }>;
  /** Why the owner is asked. */
  reason?: string;
}

const BrowserApprovalBody = ({
  presentation: { consequence, destination, browser },
  reason,
}: BrowserApprovalBodyProps) => (
  <div className="space-y-3">
    <p className="wrap-anywhere text-ink-2">{consequence}</p>
    {browser.text && (
      <div className="rounded-2 border border-line bg-sheet px-3 py-2">
        <h4 className="text-small text-ink-3">Text</h4>
        <p className="font-mono text-small break-all whitespace-pre-wrap">{browser.text}</p>
      </div>
    )}
    {reason && (
      <p className="flex gap-2">
        <TriangleAlert className="mt-px text-needs-ink" />
        <span className="min-w-0 wrap-anywhere whitespace-pre-line">{reason}</span>
      </p>
    )}
    {destination && (
      <p className="flex gap-2 text-ink-2">
        <Monitor className="mt-px" />
        <span className="min-w-0 wrap-anywhere">{destination}</span>
      </p>
    )}
  </div>
);
