import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { isOfEntry } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { offer } from '#renderer/ui/offer.ts';

/** Calls `send` when a connection may be able to, else says what is missing: no model has to be asked for that. */
export function useMailbox() {
  const navigate = useNavigate();
  const { connections } = api.useUtils().client;
  return async (send: () => void): Promise<void> => {
    const [all, catalog] = await Promise.all([connections.list.query(), connections.catalog.query()]);
    const maySend = all.some(({ status, config }) => {
      const entry = catalog.find((one) => isOfEntry(config, one));
      // What the owner's own server can do is not known.
      return status === 'connected' && (entry?.categories?.includes('email') ?? true);
    });
    if (maySend) return send();
    toast('No mailbox is connected yet', {
      description: 'Connect Google or Microsoft first, then send it from here.',
      ...offer('Connect', () => void navigate('/settings?section=connections')),
    });
  };
}
