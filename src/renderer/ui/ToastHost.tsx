import { CircleCheck, Info, OctagonAlert, TriangleAlert } from 'lucide-react';
import { useEffect, type MouseEvent } from 'react';
import { Toaster } from 'sonner';
import { buttonStyles } from './buttonStyles.ts';
import { cn } from './cn.ts';
import { Spinner } from './Spinner.tsx';

/** The cursor stays where the owner is writing, and a menu that is opened right after stays open. */
const keepFocus = (event: MouseEvent<HTMLElement>) => {
  if ((event.target as Element).closest('button')) event.preventDefault();
};

/** A confirmation fades where the owner points, and the click reaches what lies under it. */
function giveWay({ clientX, clientY }: PointerEvent) {
  for (const toast of document.querySelectorAll('.toast')) {
    if (getComputedStyle(toast).pointerEvents !== 'none') continue;
    const { left, right, top, bottom } = toast.getBoundingClientRect();
    const isPointedAt = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
    toast.toggleAttribute('data-aside', isPointedAt);
  }
}

/**
 * Finds what holds the toasts. `--toast-top` moves them from there: set for the whole page, it would have the browser
 * work out every element's style anew.
 */
export const TOASTS = '[data-toasts]';

/** Where every toast of the window appears. Call `toast` from sonner anywhere to show one. */
export function ToastHost({
  theme = 'system',
  duration = 4000,
}: {
  theme?: 'light' | 'dark' | 'system';
  duration?: number;
}) {
  useEffect(() => {
    window.addEventListener('pointermove', giveWay);
    return () => window.removeEventListener('pointermove', giveWay);
  }, []);
  return (
    <div data-toasts className="contents" onMouseDown={keepFocus}>
      <Toaster
        theme={theme}
        duration={duration}
        // In the top strip, between a page's name and its buttons. Further down they would lie over what is read, and at
        // the rows' ends over what is pressed.
        position="top-center"
        offset={{ top: 'var(--toast-top, 0.25rem)' }}
        expand
        gap={8}
        className="font-sans!"
        icons={{
          success: <CircleCheck className="text-done-ink" />,
          info: <Info className="text-running-ink" />,
          warning: <TriangleAlert className="text-needs-ink" />,
          error: <OctagonAlert className="text-failed-ink" />,
          loading: <Spinner className="text-running-ink" />,
        }}
        toastOptions={{
          unstyled: true,
          classNames: {
            toast:
              'toast inset-x-0 mx-auto flex w-fit max-w-89 items-start gap-2.5 rounded-3 bg-raised px-3 py-2.25 text-ui text-ink shadow-2',
            icon: 'mt-px shrink-0',
            content: 'min-w-0 flex-1',
            title: 'font-semibold wrap-anywhere line-clamp-6',
            description: 'text-small text-ink-2! wrap-anywhere line-clamp-6',
            // In line with the title, which is less high.
            actionButton: cn(buttonStyles({ size: 'sm' }), '-my-1'),
            cancelButton: cn(buttonStyles({ size: 'sm', variant: 'quiet' }), '-my-1'),
          },
        }}
      />
    </div>
  );
}
