import { useState } from 'react';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import {
  updateApprovalArgAtPath,
  withVendorName,
  type ApprovalPresentation,
} from '#shared/approval/index.ts';
import { RawRequestDisclosure } from '../../results/RawValue.tsx';
import { ApprovalFacts, ApprovalRequestFields } from './ApprovalRequestFields.tsx';
import { CopilotChangeList } from './ChangeList.tsx';
import { FinancialApprovalBody } from './FinancialApprovalBody.tsx';
import type { DocumentEdit } from './useDocumentEdit.ts';
import type { EditedRequest } from './useEditedRequest.ts';

interface ApprovalBodyProps {
  card: ApprovalPresentation;
  request: EditedRequest;
  /** Given when the request changes a document. */
  edit: DocumentEdit | undefined;
}

/** What a request does, shown in the way that fits its kind. */
export function ApprovalBody({ card, request, edit }: ApprovalBodyProps) {
  const { args, isEditing, change, setValidity, error } = request;
  const { kind, consequence, destination, facts } = card;
  if (isEditing) {
    return (
      <>
        <ApprovalRequestFields
          args={args}
          facts={facts}
          onChange={(path, value) => change((current) => updateApprovalArgAtPath(current, path, value))}
          onValidityChange={setValidity}
        />
        {error && (
          <p role="alert" className="text-small text-failed-ink">
            {error}
          </p>
        )}
      </>
    );
  }
  return (
    <>
      {kind === 'vendor' && <VendorName vendorName={card.vendorName} request={request} />}
      <p className="wrap-anywhere text-ink-2">{consequence}</p>
      {kind === 'financial' ? (
        <FinancialApprovalBody financial={card.financial} />
      ) : (
        <ApprovalFacts
          args={args}
          facts={facts}
          isOutgoing={kind === 'document' || destination !== undefined}
        />
      )}
      {edit && <DocumentChanges edit={edit} />}
      <RawRequestDisclosure args={args} />
    </>
  );
}

const DocumentChanges = ({ edit: { changes, problem } }: { edit: DocumentEdit }) => (
  <>
    {problem && (
      <p role="alert" className="text-small wrap-anywhere text-failed-ink">
        {problem}
      </p>
    )}
    {changes ? <CopilotChangeList changes={changes} /> : !problem && <LoadingRows />}
  </>
);

interface VendorNameProps {
  vendorName: string;
  request: EditedRequest;
}

/** The one field of a new vendor that is often misspelt, ready to be changed. */
function VendorName({ vendorName, request: { change, error } }: VendorNameProps) {
  const [typed, setTyped] = useState({ text: vendorName, vendorName });
  // Changed from outside, not by what was typed here.
  if (typed.vendorName !== vendorName) setTyped({ text: vendorName, vendorName });
  return (
    <Field label="Vendor name" error={error} className="max-w-80">
      <Input
        value={typed.text}
        onChange={({ target: { value: text } }) => {
          setTyped({ text, vendorName: text.trim() || vendorName });
          change((current) => withVendorName(current, text));
        }}
      />
    </Field>
  );
}
