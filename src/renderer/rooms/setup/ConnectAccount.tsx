import { useState } from 'react';
import { useNavigate } from 'react-router';
import { useCatalog } from '#renderer/connections/queries.ts';
import { SetupDialog } from '#renderer/connections/setup/SetupDialog.tsx';
import { Button } from '#renderer/ui/Button.tsx';

interface ConnectAccountProps {
  integrationId: string;
  label: string;
  /** There is an account already. */
  isAnother: boolean;
  onClosed?: () => void;
}

/** Adds an account without leaving the room. */
export function ConnectAccount({ integrationId, label, isAnother, onClosed }: ConnectAccountProps) {
  const entry = useCatalog().data?.find(({ id }) => id === integrationId);
  const [isOpen, setOpen] = useState(false);
  if (!entry) return null;
  const close = () => {
    setOpen(false);
    onClosed?.();
  };
  return (
    <>
      <Button size="sm" variant={isAnother ? 'outline' : 'accent'} onClick={() => setOpen(true)}>
        {isAnother ? 'Use another account' : `Connect ${label}`}
      </Button>
      {isOpen && <SetupDialog entry={entry} onClose={close} />}
    </>
  );
}

/** An account that has stopped working is mended where it was set up. */
export function ReconnectAccount({ name }: { name: string }) {
  const navigate = useNavigate();
  return (
    <Button size="sm" onClick={() => void navigate('/settings?section=connections')}>
      Reconnect {name}
    </Button>
  );
}
