/*
 * Lets the owner correct a vendor's name before approving the request. Typing goes through
 * `change` into the edited arguments, while the field keeps its own copy of the raw text. The
 * card's name comes back as a prop and replaces that copy only when it differs from the name
 * remembered beside it.
 */
import { useState } from 'react';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { withVendorName, type ApprovalPresentation } from '#shared/approval/index.ts';
import { RawRequestDisclosure } from './RawRequestDisclosure.tsx';
import type { EditedRequest } from './useEditedRequest.ts';

interface VendorApprovalBodyProps {
  card: Extract<ApprovalPresentation, { kind: 'vendor' }>;
  request: EditedRequest;
}

/** A new vendor, with the one field that is often misspelt ready to be changed. */
export function VendorApprovalBody({
  card: { vendorName, consequence },
  request: { args, change, error },
}: VendorApprovalBodyProps) {
  // `text` is what the field shows, `vendorName` the card's name it belongs to. Setting state
  // during render is fine here, since the next pass finds both names equal and stops.
  const [typed, setTyped] = useState({ text: vendorName, vendorName });
  // Changed from outside, not by what was typed here.
  if (typed.vendorName !== vendorName) setTyped({ text: vendorName, vendorName });
  return (
    <>
      <Field label="Vendor name" error={error} className="max-w-80">
        <Input
          value={typed.text}
          onChange={({ target: { value: text } }) => {
            // Remembers the name expected back, so typing is not taken for an outside change:
            // "Acme " stays on screen with its space while "Acme" is compared. A blank field
            // remembers the current name, so it can stay empty while that name stands.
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
