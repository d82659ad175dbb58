import { QueryClientProvider } from '@tanstack/react-query';
import { useState } from 'react';
import { App } from './App.tsx';
import { api, createProcedureClient, createQueryClient } from './procedures/index.ts';

/** The top of the window: one procedure client and one query cache for as long as the page lives. */
export function Root() {
  const [queryClient] = useState(createQueryClient);
  const [procedureClient] = useState(createProcedureClient);
  return (
    <api.Provider client={procedureClient} queryClient={queryClient}>
      <QueryClientProvider client={queryClient}>
        <App />
      </QueryClientProvider>
    </api.Provider>
  );
}
