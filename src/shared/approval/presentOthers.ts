import { textOf } from '../isRecord.ts';
import { readableName } from '../readableName.ts';
import type { SideEffectType } from '../schemas/toolContract.ts';
import { toolFacts } from '../tools/index.ts';
import { bareToolName } from '../toolNames.ts';
import { factsOf } from './approvalFacts.ts';
import {
  requestCard,
  type ApprovalPresentation,
  type ApprovalPresentationInput,
  type Presenter,
} from './approvalPresentation.ts';
import { STAYS } from './knownAct.ts';
import { mayMoveMoney, namesBankAccount } from './moneyInCall.ts';

const EFFECTS: Partial<Record<SideEffectType, string>> = {
  internal_write: STAYS,
  external_write: 'It changes something outside Tavrin.',
  external_send: 'It goes out to others and cannot be called back.',
  financial: 'It moves money or enters it in the books.',
  destructive: 'It may delete or replace something for good.',
};

/** A service may call its payments anything. */
const MAY_PAY = 'It changes something outside Tavrin, and may move money.';
/** A false letter may ask for it. */
const NEW_ACCOUNT =
  'It changes something outside Tavrin, and says to which account money goes. Make sure by a call to a number that you know.';

function effectOf({ toolName, known, args }: ApprovalPresentationInput): string {
  if (known?.effect === 'external_write') {
    if (mayMoveMoney(toolName, args, known)) return MAY_PAY;
    if (namesBankAccount(args)) return NEW_ACCOUNT;
  }
  return (known?.effect && EFFECTS[known.effect]) ?? '';
}

/** A built-in tool, by what is known of it everywhere. */
export const presentBuiltIn: Presenter = (input) => {
  const { toolName, args, known } = input;
  const { words, setting } = toolFacts(toolName) ?? {};
  if (!words || input.integrationId) return undefined;
  return requestCard(input, {
    title: `${words.label}?`,
    consequence: [setting?.does, effectOf(input)].filter(Boolean).join(' '),
    confirmLabel: words.label,
    facts: [...factsOf(args, known), ...(known?.about ?? [])],
  });
};

const MOST_BUTTON_CHARS = 32;

/**
 * A tool that somebody else wrote. Only its server can say what it does, so those words stand as the server's own.
 */
export function presentOther(input: ApprovalPresentationInput): ApprovalPresentation {
  const { args, known, connectionName = 'The connected service' } = input;
  const description = textOf(known?.description);
  const act = actOf(input);
  return requestCard(input, {
    recognized: false,
    title: `${act}?`,
    consequence: [effectOf(input), description && `${connectionName} says of it: “${briefly(description)}”`]
      .filter(Boolean)
      .join(' '),
    confirmLabel: act.length > MOST_BUTTON_CHARS ? 'Approve request' : act,
    facts: [...factsOf(args, known, { withIds: true }), ...(known?.about ?? [])],
  });
}

/** The tool's name in words. Many begin with the name of their service, which the card says already. */
function actOf({ toolName, connectionName = '', integrationId = '' }: ApprovalPresentationInput): string {
  const words = readableName(bareToolName(toolName)).split(' ');
  const service = `${connectionName} ${integrationId}`.toLowerCase().split(/[^a-z\d]+/);
  const isNamed = words.length > 1 && service.includes(words[0]?.toLowerCase() ?? '');
  return readableName(
    words
      .slice(isNamed ? 1 : 0)
      .join(' ')
      .toLowerCase(),
  );
}

const MAX_CHARS = 240;

/** Descriptions are written for models, and go on with examples. */
const briefly = (text: string): string => {
  const [first = text] = text.split(/\n\s*\n/);
  const line = first.replaceAll(/\s+/g, ' ').trim();
  return line.length > MAX_CHARS ? `${line.slice(0, MAX_CHARS - 1).trimEnd()}…` : line;
};
