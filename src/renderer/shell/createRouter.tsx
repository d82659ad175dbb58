/*
 * Sets up the routes of the window: a gate outermost, the frame within it, and the screens inside
 * the frame. An unknown address is replaced by the start, so going back does not return to it.
 */
import type { ReactNode } from 'react';
import { createBrowserRouter, Navigate, useRouteError } from 'react-router';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { registeredGate, registeredScreens } from './screens.ts';
import { WorkbenchLayout } from './WorkbenchLayout.tsx';

export const createRouter = (beside?: ReactNode) =>
  createBrowserRouter([
    {
      Component: registeredGate(),
      ErrorBoundary: ScreenNotLoaded,
      // Draws nothing while the first routes load.
      HydrateFallback: () => null,
      children: [
        {
          element: <WorkbenchLayout beside={beside} />,
          children: [...registeredScreens(), { path: '*', element: <Navigate to="/" replace /> }],
        },
      ],
    },
  ]);

function ScreenNotLoaded() {
  // Anything can be thrown, so a message is shown only for a real `Error`.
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
