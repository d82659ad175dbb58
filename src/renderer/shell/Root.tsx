import { QueryClientProvider } from '@tanstack/react-query';
import { useEffect, useState, type ReactNode } from 'react';
import { App } from './App.tsx';
import { api, createProcedureClient, createQueryClient, keepShownCurrent } from './procedures/index.ts';

/**
 * The top of the window: one procedure client and one query cache for as long as the page lives. `services` work
 * for screens above the frame and draw nothing; `beside` stands next to every screen.
 */
export function Root({ services, beside }: { services?: ReactNode; beside?: ReactNode }) {
  const [queryClient] = useState(createQueryClient);
  const [procedureClient] = useState(createProcedureClient);
  useEffect(() => keepShownCurrent(queryClient), [queryClient]);
  return (
    <api.Provider client={procedureClient} queryClient={queryClient}>
      <QueryClientProvider client={queryClient}>
        {services}
        <App beside={beside} />
      </QueryClientProvider>
    </api.Provider>
  );
}
