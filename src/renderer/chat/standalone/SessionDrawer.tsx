/*
 * Opens the session sidebar in a dialog at the left edge of the window. The open state is held
 * here, so that the dialog itself and a choice in the sidebar can both end it.
 */
import { PanelLeft } from 'lucide-react';
import { Dialog } from 'radix-ui';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { raisedStyles, scrimStyles } from '#renderer/ui/layers.ts';
import { SessionSidebar } from './SessionSidebar.tsx';

/** The list of chats where the window has no room for it: it lies over the chat until one is chosen. */
export function SessionDrawer() {
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  // Escape and a click outside come in through `onOpenChange`; choosing a chat or beginning one
  // comes in through `close`. Without `onBack` the sidebar shows a heading in place of its Home
  // button. The explicit `undefined` for the description tells the dialog that it has none.
  return (
    <Dialog.Root open={isOpen} onOpenChange={setOpen}>
      <Dialog.Trigger asChild>
        <Button size="sm" className="mr-2">
          <PanelLeft />
          Chats
        </Button>
      </Dialog.Trigger>
      <Dialog.Portal>
        <Dialog.Overlay data-scrim className={scrimStyles} />
        <Dialog.Content
          aria-describedby={undefined}
          className={cn(raisedStyles, 'fade fixed inset-y-0 left-0 w-76 rounded-l-none pr-3 shadow-3')}
        >
          <Dialog.Title className="sr-only">Chats</Dialog.Title>
          <SessionSidebar onSessionClick={close} onNewChat={close} />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
