/** What the policy is told of an element. Both functions run in the page, so each stands by itself. */
import type { ElementDescription } from '#shared/browser/index.ts';

export function describeInPage(element: Element): ElementDescription {
  // Missing values become an empty string, so that the chains of || below fall through to the next
  // source. Runs of white space shrink to one space, and 200 characters are kept.
  const clean = (value: string | null | undefined) => (value ?? '').replace(/\s+/g, ' ').trim().slice(0, 200);
  const attribute = (name: string) => clean(element.getAttribute(name));
  const joined = (nodes: Iterable<Element | null>) => clean([...nodes].map((n) => n?.textContent).join(' '));
  const tag = element.tagName.toLowerCase();
  // On any other element the attribute hides nothing.
  const type = (['input', 'button'].includes(tag) && attribute('type').toLowerCase()) || null;

  const isInputButton = tag === 'input' && ['button', 'submit', 'reset', 'image'].includes(type ?? '');
  const inputRoles: Record<string, string> = { checkbox: 'checkbox', radio: 'radio', search: 'searchbox' };
  // Types that are not listed, such as email or number, count as a textbox.
  const inputRole = isInputButton ? 'button' : (inputRoles[type ?? ''] ?? 'textbox');
  const roles: Record<string, string> = {
    a: 'link',
    select: 'combobox',
    textarea: 'textbox',
    input: inputRole,
  };
  // A role in the markup wins over the one derived from the tag; a tag without an entry stands for
  // itself, so a plain div has the role "div".
  const role = attribute('role') || (roles[tag] ?? tag);

  const { innerText, value, labels } = element as Partial<HTMLInputElement>;
  // Without a value the browser writes "Submit" on it.
  const buttonText = isInputButton ? clean(value) || (type === 'submit' ? 'Submit' : '') : '';
  // Fields are named by their hints and not by their content, so what somebody typed does not turn
  // into the name.
  const ownName = ['textbox', 'searchbox', 'combobox', 'spinbutton'].includes(role)
    ? attribute('placeholder') || attribute('title')
    : buttonText || clean(innerText ?? element.textContent) || attribute('title') || attribute('alt');
  const labelIds = attribute('aria-labelledby').split(' ');
  // The first source that is not empty wins: aria-label, then the elements that aria-labelledby
  // points to, then the labels, then the element's own name. Ids that match nothing add no text.
  const name =
    attribute('aria-label') ||
    joined(labelIds.map((id) => element.ownerDocument.getElementById(id))) ||
    joined(labels ?? []) ||
    ownName;
  return { role, name, type };
}

/** An element's name does not say what acting on it sets off: it may be a button's icon, its label or its box. */
export function effectsInPage(
  element: Element,
  isPointedAt: boolean,
): Omit<ElementDescription, 'role' | 'name'> {
  const CONTROL = `button, a[href], summary, [role=button], [role=link], [role=menuitem],
    input:is([type=submit i], [type=image i], [type=button i])`;
  // Matches a currency before or after the number, such as "€ 12.50" or "12 USD"; a bare "12" does
  // not count.
  const AMOUNT =
    /(?:\p{Sc}|\b(?:USD|EUR|GBP|CHF))\s?\d[\d.,]*|\d[\d.,]{0,20}\s?(?:\p{Sc}|(?:USD|EUR|GBP|CHF)\b)/gu;
  /** Longer values of hidden fields are tokens, which a page renews by itself. */
  const MAX_HIDDEN_VALUE = 24;

  const wordsOf = (control: Element) =>
    [
      (control as HTMLElement).innerText,
      control instanceof HTMLInputElement && control.value,
      ...[control, ...control.querySelectorAll('img, svg')].flatMap((part) =>
        ['aria-label', 'alt', 'title'].map((name) => part.getAttribute(name)),
      ),
    ].flatMap((text) => (text ? text.replace(/\s+/g, ' ').trim().slice(0, 200) : []));
  // Climbs as the page is rendered: through the slot that an element fills, then its parent, then
  // the host of its shadow root. Above the root element it gives undefined, which ends the loop
  // below.
  const parentOf = (node: Element): Element | undefined =>
    node.assignedSlot ?? node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host;
  const showsHand = (node: Element | undefined) => node && getComputedStyle(node).cursor === 'pointer';

  /** A script's button is known only by the hand, which all its parts inherit. */
  const isScripts = (node: Element) => showsHand(node) && !showsHand(parentOf(node));

  const found: Element[] = [];
  // Collects from the element outwards, so the nearest control comes first. A label stands for the
  // control it belongs to, as clicking it activates that one.
  for (let node: Element | undefined = element; node; node = parentOf(node)) {
    const control = node instanceof HTMLLabelElement ? node.control : node;
    if (control?.matches(CONTROL)) found.push(control);
    else if (isPointedAt && isScripts(node)) found.push(node);
  }
  const inside = isPointedAt ? [element, ...element.querySelectorAll('*')] : [];
  // The list grows while it is walked, and the loop also visits what it has just added. That way
  // shadow roots nested in others are reached.
  for (const { shadowRoot } of inside) inside.push(...(shadowRoot?.querySelectorAll('*') ?? []));
  // The set drops controls found both on the way up and inside. Ancestors stay in front, so
  // pressed[0] is the nearest enclosing control if there is one.
  const pressed = [
    ...new Set([...found, ...inside.filter((node) => node.matches(CONTROL) || isScripts(node))]),
  ];

  const { form } = (pressed[0] ?? element) as Partial<HTMLInputElement>;
  const root = element.getRootNode() as ParentNode;
  // Compared by the form property, which also covers fields that stand outside the form and name
  // it by attribute. Without a form the list is empty.
  const fields = [...root.querySelectorAll<HTMLInputElement>('input, select, textarea, button')].filter(
    (field) => form && field.form === form,
  );
  // Reads the property and not the attribute: a button without a type reports "submit".
  const isSubmit = (node: Element) =>
    ['submit', 'image'].includes((node as Partial<HTMLInputElement>).type ?? '');
  const submit = fields.find(isSubmit);
  // Passwords stay out of the terms altogether, and hidden values stay out when longer than 24
  // characters.
  const values = fields
    .filter(
      ({ type, value }) => type !== 'password' && (type !== 'hidden' || value.length <= MAX_HIDDEN_VALUE),
    )
    .map(({ name, value, checked }) => [name, value, checked]);
  const amountsInForm = form?.innerText.match(AMOUNT);
  // Without amounts in the form, those of the whole page stand in for the terms; commits looks at
  // the form's own only.
  const amounts = amountsInForm ?? document.body?.innerText.match(AMOUNT) ?? [];

  const isOf =
    (...types: string[]) =>
    (field: HTMLInputElement) =>
      types.includes(field.type);
  const asked = fields.filter((field) => !isOf('hidden', 'submit', 'image', 'button', 'reset')(field));
  const written = asked.filter(isOf('text', 'email', 'tel', 'textarea'));
  const passwords = asked.filter(isOf('password'));
  const isSent = pressed.length === 1 && pressed.some(isSubmit) && form !== undefined;
  // A button's formmethod overrides the method of the form. If neither is given, the method is
  // undefined and does not count as post, in line with the default of get.
  const method = (isSent ? pressed[0] : submit)?.getAttribute('formmethod') ?? form?.getAttribute('method');
  const isPost = method?.toLowerCase() === 'post';
  const isSearch = (field: Element) => field.matches('input[type=search i], [role=searchbox]');
  const isSearchForm = () =>
    form?.closest('search, [role=search]') ||
    (!isPost && asked.length > 0 && (form?.hasAttribute('action') || asked.every(isSearch)));
  const finds = form ? passwords.length === 0 && Boolean(isSearchForm()) : isSearch(element);
  // Email, password and a box to stay signed in pass; a second text field, a second password or a
  // select does not.
  const signsIn =
    passwords.length === 1 &&
    written.length === 1 &&
    asked.every((field) => written.includes(field) || isOf('password', 'checkbox')(field));
  // Nothing is left to fill in but boxes to tick, or it names somebody and shows what it costs.
  const commits =
    isPost &&
    pressed.some(isSubmit) &&
    (asked.every(isOf('checkbox')) || (written.length > 0 && Boolean(amountsInForm) && !signsIn));

  // Only web links qualify, so "mailto:" and "javascript:" fail. Within the same document,
  // "#/inbox" counts as a route, while "#top" needs an element with that id.
  const leadsToPage = (link: Element): boolean => {
    if (!(link instanceof HTMLAnchorElement) || !/^https?:$/.test(link.protocol)) return false;
    // Scripts turn it into something else than a way to a page.
    const isScripted = link.getAttributeNames().some((name) => /^on|method$|confirm|^hx-p|^hx-d/i.test(name));
    if (isScripted || link.getAttribute('role') === 'button') return false;
    const [here] = location.href.split('#');
    if (!link.href.startsWith(`${here}#`)) return true;
    return /^#!?\//.test(link.hash) || document.getElementById(link.hash.slice(1)) !== null;
  };
  /** Beside the numbers of pages stand only the ways to the next, the last and so on. */
  const turnsPages = (control: Element): boolean => {
    const row = [...(control.closest('nav, [role=navigation]')?.querySelectorAll(CONTROL) ?? [])];
    const numbers = row.filter(({ textContent }) => /^\s*\d+\s*$/.test(textContent));
    // With 1, 2, 3, Previous and Next, 5 - 3 = 2 others remain, which passes. Outside a navigation
    // the row is empty and the answer is false.
    return numbers.length > 1 && row.length - numbers.length <= 4;
  };
  const SHOWING = `summary, [role=tab], [aria-expanded], [aria-haspopup]:not([aria-haspopup=false]),
    [aria-sort], [aria-sort] *`;
  // A submit control of the form is refused even when it carries aria-expanded or stands among
  // page numbers, because pressing it can send the form.
  const onlyShows = (control: Element): boolean =>
    leadsToPage(control) ||
    (!(form && isSubmit(control)) && (control.matches(SHOWING) || turnsPages(control)));

  // Flags that do not hold are left out, not set to false. onlyShows needs every pressed control
  // to qualify, and with none pressed the element itself is judged. The amounts are sorted so that
  // their order on the page does not alter the terms.
  return {
    ...(pressed.length > 0 && { presses: [...new Set(pressed.flatMap(wordsOf))] }),
    ...(submit && { submits: wordsOf(submit) }),
    ...((pressed.length > 0 ? pressed : [element]).every(onlyShows) && { onlyShows: true }),
    ...(isSent && { sends: true }),
    ...(finds && { finds }),
    ...(signsIn && { signsIn }),
    ...(commits && { commits }),
    ...(inside.some((node) => node.matches('iframe, frame, object, embed')) && { coversFrame: true }),
    ...((form || pressed.length > 0) && {
      terms: JSON.stringify([form?.getAttribute('action'), values, amounts.toSorted()]),
    }),
  };
}
