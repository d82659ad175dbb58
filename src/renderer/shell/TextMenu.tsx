/*
 * Listens for right clicks on the document, works out from the target and the selection which text
 * commands apply, and draws them at the pointer. The commands act on whatever has the focus and
 * the selection when they run, so the open menu must disturb neither. It therefore hears keys and
 * presses through listeners on the window, and closes on nearly anything that is not meant for it.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { toast } from 'sonner';
import { cn } from '#renderer/ui/cn.ts';
import { raisedStyles } from '#renderer/ui/layers.ts';
import { shortcutLabel } from './shortcuts.ts';

/**
 * `key` only feeds the shortcut shown beside the label; the menu's own key handling does not look
 * at it. What `run` returns is ignored.
 */
interface TextCommand {
  label: string;
  key: string;
  run: () => unknown;
}

/**
 * The gap kept to the right and bottom edges of the window.
 */
const EDGE_PX = 8;

/** The browser's own commands, because only they can be undone like typing. */
const cut: TextCommand = { label: 'Cut', key: 'x', run: () => document.execCommand('cut') };
const copy: TextCommand = { label: 'Copy', key: 'c', run: () => document.execCommand('copy') };
const selectAll: TextCommand = {
  label: 'Select all',
  key: 'a',
  run: () => document.execCommand('selectAll'),
};
const paste: TextCommand = {
  label: 'Paste',
  key: 'v',
  // A rejected clipboard read, for example after a refused permission, ends in a message that
  // names the keys to press instead.
  run: () => pasteClipboard().catch(() => toast.error(`Press ${shortcutLabel('v')} to paste this.`)),
};

/** The field is asked first, as for the keys: it may take pictures or formatted text. */
async function pasteClipboard() {
  const clipboardData = new DataTransfer();
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const blob = await item.getType(type);
      // Text is stored as strings so that `getData` finds it below. Anything else becomes a file
      // named after its type: image/png gives "image.png".
      if (type.startsWith('text/')) clipboardData.setData(type, await blob.text());
      else clipboardData.items.add(new File([blob], type.replace('/', '.'), { type }));
    }
  }
  // It must be cancelable: `dispatchEvent` returns false once a handler has called
  // `preventDefault`, and that is how a field says it took the content itself.
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  const text = clipboardData.getData('text/plain');
  // An event made by a script inserts nothing on its own, so plain text follows here unless the
  // field took it. A clipboard with only a picture inserts nothing.
  if (document.activeElement?.dispatchEvent(event) && text) document.execCommand('insertText', false, text);
}

/**
 * Selected text outside a field gives Copy alone, and an editable field without a selection gives
 * Paste and Select all. A password counts as not copyable even while it is selected.
 */
function commandsFor(target: EventTarget | null): TextCommand[] {
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
  const isSecret = isField && target.type === 'password';
  const canCopy = !isSecret && Boolean(getSelection()?.toString());
  // `:read-write` also matches editable elements that are no inputs, while a read-only input falls
  // to the Copy case.
  if (!(target instanceof Element && target.matches(':read-write'))) return canCopy ? [copy] : [];
  return canCopy ? [cut, copy, paste, selectAll] : [paste, selectAll];
}

/**
 * The coordinates are those of the click within the window, which suits the menu's fixed position.
 */
interface Opened {
  x: number;
  y: number;
  commands: TextCommand[];
}

/** What a right click offers for selected text and in fields, in place of the browser's menu. */
export function TextMenu() {
  const [opened, setOpened] = useState<Opened | null>(null);
  useEffect(() => {
    const open = ({ defaultPrevented, target, clientX: x, clientY: y }: MouseEvent) => {
      // A menu of the screen's own has taken the click.
      const commands = defaultPrevented ? [] : commandsFor(target);
      // A right click with nothing to offer also closes a menu that was open.
      setOpened(commands.length > 0 ? { x, y, commands } : null);
    };
    document.addEventListener('contextmenu', open);
    return () => document.removeEventListener('contextmenu', open);
  }, []);
  return opened && createPortal(<OpenMenu {...opened} onClose={() => setOpened(null)} />, document.body);
}

/** It never takes the focus: the selection would go with it, and some fields end their editing then. */
function OpenMenu({ x, y, commands, onClose }: Opened & { onClose: () => void }) {
  const menu = useRef<HTMLDivElement>(null);
  const [active, setActive] = useState<TextCommand | undefined>();
  const choose = (command: TextCommand | undefined) => {
    // Closing comes first. With no active command, as when Enter is pressed straight away, that is
    // all that happens.
    onClose();
    command?.run();
  };

  // The size is known only once the menu is in the page, and a layout effect places it before it
  // is painted.
  useLayoutEffect(() => {
    if (!menu.current) return;
    const { style, offsetWidth, offsetHeight } = menu.current;
    // A menu 192 px wide, clicked at x 900 in a window of 1000, starts at 800, since 1000 - 192 -
    // 8 is less than 900.
    style.left = `${Math.min(x, innerWidth - offsetWidth - EDGE_PX)}px`;
    // A menu that would not fit below the pointer opens above it: 100 px high, clicked at y 550 in
    // a window of 600, it starts at 450.
    style.top = `${y + offsetHeight + EDGE_PX > innerHeight ? y - offsetHeight : y}px`;
  }, [x, y, commands]);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // With nothing active `at` is -1, so down gives the first command and up gives the last. Both
    // directions wrap around at the ends.
    const at = active ? commands.indexOf(active) : -1;
    if (event.key === 'ArrowDown') setActive(commands[(at + 1) % commands.length]);
    else if (event.key === 'ArrowUp') setActive(commands.at(Math.max(at, 0) - 1));
    else if (event.key === 'Enter') choose(active);
    else onClose();
    // Any other key has closed the menu and still reaches the field. The four handled here go no
    // further, so Escape does not also close a dialog below.
    if (!['ArrowDown', 'ArrowUp', 'Enter', 'Escape'].includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  // Only the press is stopped. The click that follows is an event of its own and still reaches the
  // button.
  const onOther = useEffectEvent((event: Event) => {
    // A dialog below would take the press for one outside itself, and close.
    if (event.target instanceof Node && menu.current?.contains(event.target)) event.stopPropagation();
    else onClose();
  });
  useEffect(() => {
    const closed = new AbortController();
    // Capturing on the window comes before the page's own handlers, and it also hears `blur`,
    // which does not bubble up from a field.
    const options = { capture: true, signal: closed.signal };
    window.addEventListener('keydown', (event) => onKeyDown(event), options);
    for (const type of ['pointerdown', 'wheel', 'resize', 'blur']) {
      window.addEventListener(type, (event) => onOther(event), options);
    }
    // One abort removes the listeners of all five event types.
    return () => closed.abort();
  }, []);

  return (
    <div
      ref={menu}
      role="menu"
      aria-label="Text"
      className={cn(raisedStyles, 'pointer-events-auto fixed z-60 w-48 p-1.5 text-ui shadow-2 select-none')}
    >
      {commands.map((command) => (
        <button
          key={command.label}
          type="button"
          role="menuitem"
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()}
          onPointerMove={() => setActive(command)}
          onClick={() => choose(command)}
          className={cn(
            'flex min-h-7.5 w-full items-center justify-between rounded-2 px-2.5',
            command === active && 'bg-hover',
          )}
        >
          {command.label}
          <span aria-hidden className="text-small text-ink-3">
            {shortcutLabel(command.key)}
          </span>
        </button>
      ))}
    </div>
  );
}
