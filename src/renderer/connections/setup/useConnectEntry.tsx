import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { isOfEntry, useCatalog, useConnections } from '../queries.ts';
import { InstallDialog } from './SetupDialog.tsx';
import { canSignIn, useConnectionSetup, usesDeviceCode, type SetupTarget } from './useConnectionSetup.ts';

/**
 * Connects an integration with one press where that is enough, and through its form otherwise. It goes on with a
 * connection that has lost its sign-in or never had one, so that trying again leaves no second one.
 */
export function useConnectEntry() {
  const { client } = api.useUtils();
  const { data: catalog } = useCatalog();
  const { data: connections } = useConnections();
  const setup = useConnectionSetup();
  const [connecting, setConnecting] = useState<string>();
  const [inForm, setInForm] = useState<{ entry: CatalogEntry; onClose: () => void }>();
  const entryOf = (integrationId: string) => catalog?.find(({ id }) => id === integrationId);
  const rowsOf = (entry?: CatalogEntry) =>
    connections?.filter(({ config }) => entry && isOfEntry(config, entry)) ?? [];

  async function throughForm(entry: CatalogEntry): Promise<boolean> {
    await new Promise<void>((onClose) => setInForm({ entry, onClose }));
    setInForm(undefined);
    const now = await client.connections.list.query();
    return now.some(({ config, status }) => isOfEntry(config, entry) && status === 'connected');
  }

  return {
    isLoaded: Boolean(catalog && connections),
    /** The integration that is being connected. */
    connecting,
    statusOf(integrationId: string) {
      const states = rowsOf(entryOf(integrationId)).map(({ status }) => status);
      return states.includes('connected') ? 'connected' : states[0];
    },
    /** Whether it is connected now. The owner has been told, unless `notice` is null and it went well. */
    async connect(
      integrationId: string,
      label: string,
      { notice }: Pick<SetupTarget, 'notice'> = {},
    ): Promise<boolean> {
      if (connecting) return false;
      const entry = entryOf(integrationId);
      if (!entry) {
        toast.error(`${label} isn't available`);
        return false;
      }
      setConnecting(integrationId);
      try {
        if (!canSignIn(entry) || usesDeviceCode(entry)) return await throughForm(entry);
        const connection = rowsOf(entry).find(({ status, revoked }) => status !== 'connected' && !revoked);
        return await setup.signIn({ entry, connection, notice });
      } finally {
        setConnecting(undefined);
      }
    },
    dialog: inForm && <InstallDialog {...inForm} />,
  };
}
