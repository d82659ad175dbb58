import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { ApiKeyDialog } from './ApiKeyDialog.tsx';

/** The way on where an answer needs a key of the owner's. */
export function ApiKeyButton() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="sm" onClick={() => setOpen(true)}>
        Enter a key
      </Button>
      {isOpen && <ApiKeyDialog onClose={() => setOpen(false)} />}
    </>
  );
}
