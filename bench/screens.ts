import type { Page } from 'puppeteer-core';

/** What is clicked, from where the step before has led, and a text in view that shows that the screen can be used. */
export const SCREENS: readonly [name: string, clicked: string, shown: string][] = [
  ['Rooms', 'nav a[href="/programs"]', 'to review'],
  ['a room', 'nav a[href="/programs/room-3"]', 'Renew contract 14?'],
  ['the Inbox', 'nav a[href="/programs/inbox"]', 'Flour order'],
  ['Documents', 'nav a[href="/artifacts"]', 'This week'],
  ['a document', 'main button[aria-label*="Document"]', 'End of the report.'],
  ['Knowledge', 'nav a[href="/knowledge"]', 'How we handle'],
  ['To-dos', 'nav a[href="/operations?scope=todos"]', 'Call about'],
  ['Agents', 'nav a[href="/agents"]', 'Agent-7'],
  ['Workflows', 'nav a[href="/playbooks"]', 'Bread orders'],
  ['Jobs', 'nav a[href="/jobs"]', 'All jobs'],
  ['a job', 'main [role=tabpanel] section button', 'Run now'],
  ['a run', 'main tr a[href^="/jobs/"]', 'Step 1'],
  ['Resources', 'nav a[href="/arm"]', 'Spent, '],
  ['Skills', 'nav a[href="/skills"]', 'Skills'],
  ['Settings', 'nav a[href="/settings"]', 'ada@signworks.example'],
  ['Memory', 'nav a[href="/settings?section=memory"]', 'The supplier raises'],
  ['a new room', 'nav a[href="/programs/new?fresh=1"]', 'What should this room look after?'],
  ['Home', 'nav a[href="/"]', 'cards wait for you'],
];

/** Milliseconds from a click until the text stands outside the navigation. */
export const openScreen = (page: Page, clicked: string, shown: string): Promise<number> =>
  page.evaluate(
    async (selector, text) => {
      const path = `boolean(//text()[not(ancestor::nav) and contains(., "${text}")])`;
      const isShown = () =>
        document.evaluate(path, document.body, null, XPathResult.BOOLEAN_TYPE).booleanValue;
      const start = performance.now();
      const before = location.href;
      document.querySelector<HTMLElement>(selector)?.click();
      while (location.href === before || !isShown()) {
        if (performance.now() - start > 20_000) throw new Error(`${selector} does not lead to “${text}”`);
        await new Promise(requestAnimationFrame);
      }
      return performance.now() - start;
    },
    clicked,
    shown,
  );
