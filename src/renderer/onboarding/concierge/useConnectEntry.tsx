/*
 * Joins the integration catalog to the saved connections by integration id, and starts a
 * connection either by sign-in or through a form. Lookups go through entryOf, so an id the catalog
 * lacks, or a catalog still loading, yields no rows and no status. The caller must render the
 * returned dialog, because connect opens the form just by setting inForm.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { isOfEntry, useCatalog, useConnections } from '#renderer/connections/queries.ts';
import { InstallDialog } from '#renderer/connections/setup/SetupDialog.tsx';
import {
  canSignIn,
  useConnectionSetup,
  usesDeviceCode,
} from '#renderer/connections/setup/useConnectionSetup.ts';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';

/** Connects an integration with one press where that is enough, and through its form otherwise. */
export function useConnectEntry() {
  const { data: catalog } = useCatalog();
  const { data: connections } = useConnections();
  const setup = useConnectionSetup();
  const [inForm, setInForm] = useState<CatalogEntry>();
  const entryOf = (integrationId: string) => catalog?.find(({ id }) => id === integrationId);
  const rowsOf = (entry?: CatalogEntry) =>
    connections?.filter(({ config }) => entry && isOfEntry(config, entry)) ?? [];
  return {
    isLoaded: Boolean(catalog && connections),
    statusOf(integrationId: string) {
      const states = rowsOf(entryOf(integrationId)).map(({ status }) => status);
      // One connected row outweighs the rest: if the second of two rows is connected, the result
      // is 'connected', not the first row's status. No rows give undefined.
      return states.includes('connected') ? 'connected' : states[0];
    },
    async connect(integrationId: string, label: string) {
      const entry = entryOf(integrationId);
      if (!entry) toast.error(`${label} isn't available`);
      else if (canSignIn(entry) && !usesDeviceCode(entry)) await setup.signIn({ entry });
      else setInForm(entry);
    },
    dialog: inForm && <InstallDialog entry={inForm} onClose={() => setInForm(undefined)} />,
  };
}
