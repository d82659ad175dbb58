/*
 * Puts the window together: theme and tooltip providers on the outside, then the sign-in gate, and
 * the router within it. App makes the router once, and createRouter nests the registered screens
 * in the workbench layout. Toasts and the text menu sit beside the gate, so they do not depend on
 * what it lets through.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { createBrowserRouter, Navigate, useRouteError } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { followPageFocus } from '#renderer/ui/pageFocus.ts';
import { ToastHost } from '#renderer/ui/ToastHost.tsx';
import { TooltipProvider } from '#renderer/ui/Tooltip.tsx';
import { openAtOnce } from './openAtOnce.ts';
import { followPastes } from './pastedText.ts';
import { PointerEventsSafetyNet } from './PointerEventsSafetyNet.tsx';
import { api } from './procedures/index.ts';
import { readScreenAhead, registeredGate, registeredScreens } from './screens.ts';
import { AuthGate } from './sign-in/AuthGate.tsx';
import { TextMenu } from './TextMenu.tsx';
import { ThemeProvider, useTheme } from './theme.tsx';
import { WorkbenchLayout } from './WorkbenchLayout.tsx';

export function App({ beside }: { beside?: ReactNode }) {
  const utils = api.useUtils();
  // The initializer runs once, so one router lasts as long as App; a new one on each render would
  // lose the current place. A later change of `beside` therefore has no effect.
  const [router] = useState(() =>
    openAtOnce(createRouter(beside), (address) => readScreenAhead(utils, address)),
  );
  useEffect(followPageFocus, []);
  useEffect(followPastes, []);
  return (
    <ThemeProvider>
      <TooltipProvider delayDuration={350}>
        <PointerEventsSafetyNet />
        <AuthGate>
          <RouterProvider router={router} />
        </AuthGate>
        <ThemedToastHost />
        <TextMenu />
      </TooltipProvider>
    </ThemeProvider>
  );
}

/**
 * A component of its own because useTheme has to run below ThemeProvider, which App itself
 * renders.
 */
const ThemedToastHost = () => <ToastHost theme={useTheme().theme} />;

const createRouter = (beside?: ReactNode) =>
  createBrowserRouter([
    {
      Component: registeredGate(),
      ErrorBoundary: ScreenNotLoaded,
      // React Router draws this while the first address is still loading; null leaves the space
      // empty.
      HydrateFallback: () => null,
      children: [
        {
          element: <WorkbenchLayout beside={beside} />,
          children: [...registeredScreens(), { path: '*', element: <Navigate to="/" replace /> }],
        },
      ],
    },
  ]);

/**
 * Retrying reloads the whole page. A thrown value that is not an Error shows no detail.
 */
function ScreenNotLoaded() {
  const error = useRouteError();
  return (
    <div className="grid h-full place-content-center">
      <ErrorState
        detail={error instanceof Error ? error.message : undefined}
        onRetry={() => window.location.reload()}
      />
    </div>
  );
}
