import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { refusedAccess, type CatalogEntry } from '#shared/integrationTemplate.ts';
import { isOfEntry, useCatalog, useConnections } from '../queries.ts';
import { InstallDialog } from './SetupDialog.tsx';
import { canSignIn, useConnectionSetup, usesDeviceCode, type SetupTarget } from './useConnectionSetup.ts';

/**
 * Connects an integration with one press where that is enough, and through its form otherwise. It goes on with a
 * connection that has lost its sign-in, never had one or may not do all that agents need, so that trying again leaves no second one.
 */
export function useConnectEntry() {
  const { client, connections: lists } = api.useUtils();
  const { data: catalog } = useCatalog();
  const { data: connections } = useConnections();
  const setup = useConnectionSetup();
  const [connecting, setConnecting] = useState<string>();
  const [inForm, setInForm] = useState<{ entry: CatalogEntry; onClose: () => void }>();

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
      const entry = catalog?.find(({ id }) => id === integrationId);
      const states = connections?.flatMap(({ config, status }) =>
        entry && isOfEntry(config, entry) ? status : [],
      );
      return states?.includes('connected') ? 'connected' : states?.[0];
    },
    /** Whether it is connected now. The owner has been told, unless `notice` is null and it went well. */
    async connect(
      integrationId: string,
      label: string,
      { notice }: Pick<SetupTarget, 'notice'> = {},
    ): Promise<boolean> {
      if (connecting) return false;
      setConnecting(integrationId);
      try {
        // The owner may press before these are there.
        const [entries, rows] = await Promise.all([lists.catalog.ensureData(), lists.list.ensureData()]);
        const entry = entries.find(({ id }) => id === integrationId);
        if (!entry) {
          toast.error(`${label} isn't available`);
          return false;
        }
        if (!canSignIn(entry) || usesDeviceCode(entry)) return await throughForm(entry);
        const connection = rows.find(
          ({ config, status, revoked, oauthScopes }) =>
            isOfEntry(config, entry) &&
            !revoked &&
            (status !== 'connected' || refusedAccess(entry, oauthScopes)),
        );
        return await setup.signIn({ entry, connection, notice });
      } catch (error) {
        toastError(error);
        return false;
      } finally {
        setConnecting(undefined);
      }
    },
    dialog: inForm && <InstallDialog {...inForm} />,
  };
}
