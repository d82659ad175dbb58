import { useEffect, useState, type ReactNode } from 'react';
import { RouterProvider } from 'react-router/dom';
import { followPageFocus } from '#renderer/ui/pageFocus.ts';
import { ToastHost } from '#renderer/ui/ToastHost.tsx';
import { TooltipProvider } from '#renderer/ui/Tooltip.tsx';
import { createRouter } from './createRouter.tsx';
import { DataNotices } from './DataNotices.tsx';
import { PointerEventsSafetyNet } from './PointerEventsSafetyNet.tsx';
import { AuthGate } from './sign-in/AuthGate.tsx';
import { TextMenu } from './TextMenu.tsx';
import { ThemeProvider, useTheme } from './theme.tsx';

export function App({ beside }: { beside?: ReactNode }) {
  const [router] = useState(() => createRouter(beside));
  useEffect(followPageFocus, []);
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
