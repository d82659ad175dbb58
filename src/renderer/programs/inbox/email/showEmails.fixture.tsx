/** Bundled by the whole-application test, which puts many mails into the real window at once. */
import { QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { api, createProcedureClient, createQueryClient } from '#renderer/shell/procedures/index.ts';
import { TooltipProvider } from '#renderer/ui/Tooltip.tsx';
import { InboxLineEmail } from './InboxLineEmail.tsx';

const queryClient = createQueryClient();
const client = createProcedureClient();
const root = createRoot(document.getElementById('root') ?? document.body);

const show = (rowIds: string[]) =>
  root.render(
    <api.Provider client={client} queryClient={queryClient}>
      <QueryClientProvider client={queryClient}>
        <TooltipProvider>
          <main className="max-w-xl space-y-4 bg-sheet p-4">
            {rowIds.map((rowId, place) => (
              // oxlint-disable-next-line react/no-array-index-key -- a new mail takes an old one's place, as in a list
              <InboxLineEmail key={place} workspaceId="default" rowId={rowId} gmailUrl={null} />
            ))}
          </main>
        </TooltipProvider>
      </QueryClientProvider>
    </api.Provider>,
  );

Object.assign(window, { showEmails: show });
