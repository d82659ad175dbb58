/*
 * Shows the rules that rank mail higher or lower, and the addresses whose images always show, each
 * with a button to remove it. The rules come in from the parent; the panel itself only sends the
 * removals. Each removal then invalidates the queries it affects, and the new rules arrive as new
 * props. An entry therefore leaves the panel only after the data was fetched again, not at the
 * click.
 */
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import type { InboxLearnedRule, InboxLearnedRules } from '#shared/inbox/index.ts';

const TITLE = 'What Tavrin learned';

/**
 * Takes its children as an array so that it can tell an empty list and say so instead of drawing a
 * bare `ul`.
 */
const List = ({ title, children }: { title: string; children: ReactNode[] }) => (
  <div>
    <h4 className="text-small font-semibold text-ink-2">{title}</h4>
    {children.length > 0 ? <ul>{children}</ul> : <p className="text-ink-3">None yet.</p>}
  </div>
);

interface RowProps {
  title: string;
  disabled: boolean;
  onRemove: () => void;
  children?: ReactNode;
}

/**
 * The title also goes into the button's label, because a screen reader would otherwise hear the
 * same “Remove” for each row.
 */
const Row = ({ title, disabled, onRemove, children }: RowProps) => (
  <li className="flex items-center gap-2 py-1">
    <div className="min-w-0 flex-1">
      <p title={title} className="truncate font-medium">
        {title}
      </p>
      {children}
    </div>
    <Button size="sm" variant="quiet" aria-label={`Remove ${title}`} disabled={disabled} onClick={onRemove}>
      Remove
    </Button>
  </li>
);

interface LearnedPanelProps {
  workspaceId: string;
  /**
   * While undefined, both ranked lists are drawn as empty and the list for images is left out.
   */
  learned: (InboxLearnedRules & { images: readonly string[] }) | undefined;
  onClose: () => void;
}

export function InboxLearnedPanel({ workspaceId, learned, onClose }: LearnedPanelProps) {
  const { inbox } = api.useUtils();
  // Work is fetched again too, since its order depends on the rules. The returned promise keeps
  // the mutation pending until both queries are done, so the buttons stay disabled while the
  // removed rule is still on show. onSettled also runs after a failure.
  const removeRule = api.inbox.removeRule.useMutation({
    onSettled: () => Promise.all([inbox.learned.invalidate(), inbox.work.invalidate()]),
  });
  // Refreshes the original emails instead of Work: this choice changes how a mail is shown, not
  // where it ranks.
  const imageSender = api.inbox.imageSender.useMutation({
    onSettled: () => Promise.all([inbox.learned.invalidate(), inbox.original.invalidate()]),
  });
  // There is one place for errors, and a failed rule removal is shown before a failed image
  // removal.
  const error = removeRule.error ?? imageSender.error;

  // The React key joins scope and key, so a topic and a sender with the same key stay two rows.
  const rule = ({ scope, key, name, address, source, onWork, note }: InboxLearnedRule) => (
    <Row
      key={`${scope}:${key}`}
      title={scope === 'topic' ? `Topic: ${name}` : name}
      disabled={removeRule.isPending}
      onRemove={() => removeRule.mutate({ workspaceId, scope, key })}
    >
      <p className="text-small wrap-anywhere text-ink-3">
        {address && `${address} · `}
        {source} · {onWork} on Work
      </p>
      {note && <p className="line-clamp-2 text-small wrap-anywhere text-ink-2">“{note}”</p>}
    </Row>
  );

  return (
    <section aria-label={TITLE} className="space-y-2 border-b border-line py-3 pr-2.5 pl-4 text-ui">
      <div className="flex items-center justify-between">
        <h3 className="text-title">{TITLE}</h3>
        <IconButton autoFocus icon={X} label="Close" onClick={onClose} />
      </div>
      <List title="Ranked higher">{learned?.higher.map(rule) ?? []}</List>
      <List title="Ranked lower">{learned?.lower.map(rule) ?? []}</List>
      {learned && learned.images.length > 0 && (
        <List title="Images always shown from">
          {learned.images.map((address) => (
            <Row
              key={address}
              title={address}
              disabled={imageSender.isPending}
              onRemove={() => imageSender.mutate({ workspaceId, address, always: false })}
            />
          ))}
        </List>
      )}
      {error && (
        <p role="alert" className="text-failed-ink">
          {error.message}
        </p>
      )}
    </section>
  );
}
