import { useEffect, useState, type ReactNode } from 'react';
import { createBrowserRouter, Navigate, useRouteError } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { toast } from 'sonner';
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
          <DataNotices />
        </AuthGate>
        <ThemedToastHost />
        <TextMenu />
      </TooltipProvider>
    </ThemeProvider>
  );
}

const ThemedToastHost = () => <ToastHost theme={useTheme().theme} />;

const createRouter = (beside?: ReactNode) =>
  createBrowserRouter([
    {
      Component: registeredGate(),
      ErrorBoundary: ScreenNotLoaded,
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

/** The files are checked while the window is open already, which takes a while for large ones. */
const ASK_AGAIN_MS = 10_000;

/** Tells of damage to the owner's data. Each notice stays until the owner has put it away, and never comes back. */
function DataNotices() {
  const { data: notices } = api.application.dataNotices.useQuery(undefined, {
    refetchInterval: ASK_AGAIN_MS,
  });
  const { mutate: markRead } = api.application.markDataNoticeRead.useMutation();
  useEffect(() => {
    for (const { id, title, text } of notices ?? []) {
      const onRead = () => markRead({ id });
      toast.warning(title, {
        id,
        description: text,
        duration: Infinity,
        action: { label: 'Got it', onClick: onRead },
        onDismiss: onRead,
      });
    }
  }, [notices, markRead]);
  return null;
}
