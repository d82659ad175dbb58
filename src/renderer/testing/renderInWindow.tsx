import { QueryClientProvider } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router';
import { render } from 'vitest-browser-react';
import { KeyRequestHost } from '#renderer/chat/keys/KeyRequestHost.tsx';
import { useKeyRequest } from '#renderer/chat/keys/keyRequest.ts';
import { screens } from '#renderer/routes.tsx';
import { api, createProcedureClient, createQueryClient } from '#renderer/shell/procedures/index.ts';
import { registerScreens } from '#renderer/shell/screens.ts';
import { ThemeProvider } from '#renderer/shell/theme.tsx';
import { ToastHost } from '#renderer/ui/ToastHost.tsx';
import { TooltipProvider } from '#renderer/ui/Tooltip.tsx';
import { standInMain } from './standInMain.ts';

interface WindowOptions {
  /** What the main process answers, by path. */
  answers?: Parameters<typeof standInMain>[0];
  /** The address that the window shows. */
  address?: string;
}

/** Draws a part of the window with everything that stands around every screen. */
export async function renderInWindow(
  content: ReactNode,
  { answers = {}, address = '/' }: WindowOptions = {},
) {
  registerScreens(screens);
  // It outlives what was drawn before.
  useKeyRequest.setState({ begin: undefined });
  const main = standInMain(answers);
  const queryClient = createQueryClient();
  // Failures show at once; the second try is tested where it is decided.
  queryClient.setDefaultOptions({ queries: { ...queryClient.getDefaultOptions().queries, retry: false } });
  const screen = await render(
    <api.Provider client={createProcedureClient()} queryClient={queryClient}>
      <QueryClientProvider client={queryClient}>
        <ThemeProvider>
          <TooltipProvider>
            <MemoryRouter initialEntries={[address]}>
              {content}
              <KeyRequestHost />
            </MemoryRouter>
            {/* Long enough to be read on a busy machine. */}
            <ToastHost duration={20_000} />
          </TooltipProvider>
        </ThemeProvider>
      </QueryClientProvider>
    </api.Provider>,
  );
  return { screen, main, queryClient };
}
