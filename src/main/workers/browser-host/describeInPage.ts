/** What the policy is told of an element. Both functions run in the page, so each stands by itself. */
import type { ElementDescription } from '#shared/browser/index.ts';

export function describeInPage(element: Element): ElementDescription {
  const clean = (value: string | null | undefined) => (value ?? '').replace(/\s+/g, ' ').trim().slice(0, 200);
  const attribute = (name: string) => clean(element.getAttribute(name));
  const joined = (nodes: Iterable<Element | null>) => clean([...nodes].map((n) => n?.textContent).join(' '));
  const tag = element.tagName.toLowerCase();
  // On any other element the attribute hides nothing.
  const type = (['input', 'button'].includes(tag) && attribute('type').toLowerCase()) || null;

  const isInputButton = tag === 'input' && ['button', 'submit', 'reset', 'image'].includes(type ?? '');
  const inputRoles: Record<string, string> = { checkbox: 'checkbox', radio: 'radio', search: 'searchbox' };
  const inputRole = isInputButton ? 'button' : (inputRoles[type ?? ''] ?? 'textbox');
  const roles: Record<string, string> = {
    a: 'link',
    select: 'combobox',
    textarea: 'textbox',
    input: inputRole,
  };
  const role = attribute('role') || (roles[tag] ?? tag);

  const { innerText, value, labels } = element as Partial<HTMLInputElement>;
  // Without a value the browser writes "Submit" on it.
  const buttonText = isInputButton ? clean(value) || (type === 'submit' ? 'Submit' : '') : '';
  const ownName = ['textbox', 'searchbox', 'combobox', 'spinbutton'].includes(role)
    ? attribute('placeholder') || attribute('title')
    : buttonText || clean(innerText ?? element.textContent) || attribute('title') || attribute('alt');
  const labelIds = attribute('aria-labelledby').split(' ');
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
  const parentOf = (node: Element): Element | undefined =>
    node.assignedSlot ?? node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host;
  const showsHand = (node: Element | undefined) => node && getComputedStyle(node).cursor === 'pointer';

  const pressed: Element[] = [];
  for (let node: Element | undefined = element; node; node = parentOf(node)) {
    const control = node instanceof HTMLLabelElement ? node.control : node;
    if (control?.matches(CONTROL)) pressed.push(control);
    // A script's button is known only by the hand, which all its parts inherit.
    else if (isPointedAt && showsHand(node) && !showsHand(parentOf(node))) pressed.push(node);
  }
  const inside = isPointedAt ? [element, ...element.querySelectorAll('*')] : [];
  for (const { shadowRoot } of inside) inside.push(...(shadowRoot?.querySelectorAll('*') ?? []));
  pressed.push(...inside.filter((node) => node.matches(CONTROL)));

  const { form } = (pressed[0] ?? element) as Partial<HTMLInputElement>;
  const root = element.getRootNode() as ParentNode;
  const fields = [...root.querySelectorAll<HTMLInputElement>('input, select, textarea, button')].filter(
    (field) => form && field.form === form,
  );
  const submit = fields.find(({ type }) => type === 'submit' || type === 'image');
  const values = fields
    .filter(
      ({ type, value }) => type !== 'password' && (type !== 'hidden' || value.length <= MAX_HIDDEN_VALUE),
    )
    .map(({ name, value, checked }) => [name, value, checked]);
  const amounts = form?.innerText.match(AMOUNT) ?? document.body?.innerText.match(AMOUNT) ?? [];
  return {
    ...(pressed.length > 0 && { presses: [...new Set(pressed.flatMap(wordsOf))] }),
    ...(submit && { submits: wordsOf(submit) }),
    ...(inside.some((node) => node.matches('iframe, frame, object, embed')) && { coversFrame: true }),
    ...((form || pressed.length > 0) && {
      terms: JSON.stringify([form?.getAttribute('action'), values, amounts.toSorted()]),
    }),
  };
}
