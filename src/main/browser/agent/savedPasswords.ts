import { injectCredentials } from '#main/runtime/index.ts';
import { formFields, hostMatches, hostOfUrl, type ElementDescription } from '#shared/browser/index.ts';
import { SIGN_IN_SECRET, type BrowserArgs, type BrowserCall, type Targets } from './plan.ts';

const holdsReference = (value: unknown): boolean => JSON.stringify(value ?? null).includes('{{credential:');

/**
 * Puts saved credentials in the place of their references, in what is typed and nowhere else. Each goes only into a
 * document of a website that it was saved for: a frame counts as its own website, not as the page's.
 */
export function withSavedPasswords(
  { tool, input, task }: BrowserCall,
  { element, fields }: Targets,
): { input: BrowserArgs } | { refusal: string } {
  if (!holdsReference(input)) return { input };
  const refusals: string[] = [];

  function fill(holder: BrowserArgs, key: string, field: ElementDescription | null | undefined): BrowserArgs {
    const { [key]: text, ...others } = holder;
    if (holdsReference(others)) refusals.push('A saved credential can only be the text that is typed.');
    if (!holdsReference(text)) return holder;
    const host = field?.frameUrl && hostOfUrl(field.frameUrl);
    if (!host) {
      refusals.push('The field for the saved credential was not found. Read the page again.');
      return holder;
    }
    const { args, unresolved, blocked } = injectCredentials(task.workspaceId, text, {
      toolName: tool,
      destinationHosts: [host],
      hostApproved: hostMatches,
      registerSecret(label, value) {
        task.secretsAccessed ??= new Map();
        task.secretsAccessed.set(value, `[REDACTED:${label}]`);
        // Anywhere else the page would show it, to the screenshots and perhaps to everybody.
        if (SIGN_IN_SECRET.test(label) && field.type !== 'password') {
          refusals.push('A saved password is only typed into a password field.');
        }
      },
    });
    if (unresolved.length > 0) refusals.push(`There is no saved value for ${unresolved.join(', ')}.`);
    if (blocked[0]) {
      refusals.push(`"${blocked[0].name}" was not saved for ${host}. Hand the page to the person instead.`);
    }
    return { ...holder, [key]: args };
  }

  let filled = input;
  if (tool === 'browser_type') filled = fill(input, 'text', element);
  else if (tool === 'browser_fill_form') {
    filled = { ...input, fields: formFields(input).map((field, i) => fill(field, 'value', fields?.[i])) };
  } else refusals.push('A saved credential can only be typed into a field.');
  return refusals[0] ? { refusal: `${refusals[0]} Nothing was typed.` } : { input: filled };
}
