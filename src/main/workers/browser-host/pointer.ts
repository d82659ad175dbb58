import type { CDPSession, Page } from 'playwright-core';
import { z } from 'zod';
import { BROWSER_VIEWPORT, type BrowserInputEvent, type PointerReport } from '#shared/browser/index.ts';

const BINDING = '__tavrinPointer';
/** The page's own scripts can neither see nor call what lives there. */
const WORLD = '__tavrin_pointer';
const MODIFIER_KEYS = ['Alt', 'Control', 'Meta', 'Shift'];

const ReportSchema = z.object({
  t: z.enum(['move', 'down', 'focus']).catch('move'),
  x: z.number(),
  y: z.number(),
});

/** Runs in the page. */
function reportPointer(binding: string): void {
  if (window !== window.top || Reflect.has(window, '__tavrinPointerOn')) return;
  Reflect.set(window, '__tavrinPointerOn', true);
  let reportedAt = -Infinity;
  let pressedAt = -Infinity;
  let newest = { x: 0, y: 0 };
  let timer: number | undefined;

  const report = (t: string, point: { x: number; y: number }) => {
    window.clearTimeout(timer);
    timer = undefined;
    reportedAt = performance.now();
    (Reflect.get(window, binding) as ((text: string) => void) | undefined)?.(JSON.stringify({ t, ...point }));
  };
  const listen = <Type extends keyof WindowEventMap>(
    type: Type,
    hear: (event: WindowEventMap[Type]) => void,
  ) => window.addEventListener(type, (event) => event.isTrusted && hear(event), true);

  listen('mousemove', ({ clientX: x, clientY: y }) => {
    newest = { x, y };
    if (performance.now() - reportedAt >= 60) report('move', newest);
    else timer ??= window.setTimeout(() => report('move', newest), 60);
  });
  listen('mousedown', ({ clientX: x, clientY: y }) => {
    pressedAt = performance.now();
    report('down', { x, y });
  });
  listen('focusin', ({ target }) => {
    // A press has put the cursor there already; it would jump to the field's middle.
    if (performance.now() - pressedAt < 500 || !(target instanceof HTMLElement)) return;
    if (!target.matches('input, textarea, select') && !target.isContentEditable) return;
    const { x, y, width, height } = target.getBoundingClientRect();
    if (width > 0 && height > 0) report('focus', { x: x + width / 2, y: y + height / 2 });
  });
}

const POINTER_SCRIPT = `(${reportPointer.toString()})('${BINDING}')`;

/** Tells where the real pointer moves, presses or focuses, whether the agent or the person leads it. */
export async function trackPointer(
  page: Page,
  session: CDPSession,
  onReport: (report: PointerReport) => void,
): Promise<void> {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    const report = name === BINDING ? ReportSchema.safeParse(JSON.parse(payload)).data : undefined;
    if (!report) return;
    const { width, height } = page.viewportSize() ?? BROWSER_VIEWPORT;
    const clamp = (value: number, max: number) => Math.round(Math.min(Math.max(value, 0), max));
    onReport({ kind: report.t, x: clamp(report.x, width), y: clamp(report.y, height) });
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: POINTER_SCRIPT,
      worldName: WORLD,
      runImmediately: true,
    }),
  ]);
}

/** Does on the page what the person did in the live view. */
export async function handleInput({ mouse, keyboard }: Page, event: BrowserInputEvent): Promise<void> {
  switch (event.kind) {
    case 'mouse': {
      const { type, x, y, button = 'left' } = event;
      if (type === 'click') return mouse.click(x, y, { button });
      if (type === 'doubleClick') return mouse.dblclick(x, y, { button });
      await mouse.move(x, y);
      return type === 'move' ? undefined : mouse[type]({ button });
    }
    case 'wheel':
      await mouse.move(event.x, event.y);
      return mouse.wheel(event.deltaX, event.deltaY);
    case 'key': {
      const { type, key, modifiers = 0 } = event;
      const keys = [...MODIFIER_KEYS.filter((name, bit) => modifiers & (1 << bit) && name !== key), key];
      for (const name of type === 'down' ? keys : keys.toReversed()) {
        // The library knows the keys of an American keyboard only. Any other character is typed as text.
        if (/^\P{ASCII}$/u.test(name)) await (type === 'down' ? keyboard.insertText(name) : undefined);
        else await keyboard[type](name);
      }
      return;
    }
    case 'text':
      return keyboard.insertText(event.text);
  }
}
