/** What all cards of a room's set-up are made of. */
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { ChatCard } from '#renderer/chat/panels/ChatCard.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Flag } from '#renderer/ui/Flag.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';

/**
 * `badge` becomes the meta of the chat card, and `error` is drawn below the actions.
 */
interface SetupCardProps {
  title: string;
  icon?: ReactNode;
  subtitle?: string | undefined;
  badge?: ReactNode;
  /** Set while the card waits for the owner. */
  flag?: string | undefined;
  actions?: ReactNode;
  error?: string | undefined;
  children?: ReactNode;
}

/**
 * Optional parts are tested for truthiness, so callers may pass `isOpen && …` as actions and get
 * no empty row when it is false. The flag hangs out to the left: starting at -71px with a width of
 * 79px, it reaches 8px past the left edge.
 */
export function SetupCard({ title, icon, subtitle, badge, flag, actions, error, children }: SetupCardProps) {
  return (
    <ChatCard aria-label={title} icon={icon} title={title} meta={badge}>
      {flag && <Flag text={flag} className="absolute top-3.75 -left-[71px] w-[79px] pr-0 pl-3" />}
      {subtitle && <p className="-mt-2.5 text-ui text-ink-2">{subtitle}</p>}
      {children}
      {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
      <CardError message={error} />
    </ChatCard>
  );
}

/**
 * Callers can pass an optional error message straight in, since undefined or an empty text draws
 * nothing. The alert role has screen readers announce a message when it appears.
 */
export const CardError = ({ message }: { message: string | undefined }) =>
  message ? (
    <p role="alert" className="text-ui text-failed-ink">
      {message}
    </p>
  ) : null;

/**
 * Long text is cut to one line; the title attribute keeps all of it within reach.
 */
export const SettledLine = ({ text }: { text: string }) => (
  <p className="flex items-center gap-1.5 text-ui text-ink-3">
    <Check aria-hidden className="size-3.5 shrink-0" />
    <span className="truncate" title={text}>
      {text}
    </span>
  </p>
);

/**
 * The keys are also the tones that StatusDot accepts, so adding one here extends its type.
 */
const dots = { ok: 'bg-done', blocked: 'bg-needs', pending: 'bg-edge motion-safe:animate-pulse' };

/**
 * The dot sits in a box one line high, which keeps it level with the first line when the text
 * wraps.
 */
export const StatusDot = ({ tone, children }: { tone: keyof typeof dots; children: ReactNode }) => (
  <p role="status" className="flex gap-2 text-ui text-ink-2">
    <span className="flex h-[1lh] shrink-0 items-center">
      <span className={cn('size-1.75 rounded-full', dots[tone])} />
    </span>
    <span className="min-w-0 wrap-anywhere">{children}</span>
  </p>
);

interface SettingSwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label: string;
  description: string;
}

export const SettingSwitch = ({ checked, onChange, label, description }: SettingSwitchProps) => (
  <Switch
    checked={checked}
    onCheckedChange={onChange}
    className="w-full flex-row-reverse justify-between gap-4"
    label={
      <>
        <span className="block font-medium">{label}</span>
        <span className="block text-small text-ink-2">{description}</span>
      </>
    }
  />
);
