/*
 * Offers drawn avatars as a grid of palettes in one style, with a field for an emoji beneath. The
 * style is local state and changes only what the grid draws; a click on a palette joins style and
 * colours into one string for onSelect. The emoji field reports through the same callback, so the
 * caller gets a plain string either way.
 */
import { useState } from 'react';
import { DrawnFace } from '#renderer/ui/AgentAvatar.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import {
  AVATAR_PALETTES,
  AVATAR_STYLES,
  parseAvatar,
  serializeAvatar,
  STYLE_LABELS,
  type AvatarStyle,
} from '#shared/avatars.ts';

export interface AvatarPickerContentProps {
  /** The one that is chosen now. */
  avatar: string;
  name: string;
  onSelect: (avatar: string) => void;
  /** Scrolls in little room. */
  compact?: boolean;
  allowEmoji?: boolean;
  className?: string;
}

export function AvatarPickerContent({
  avatar,
  name,
  onSelect,
  compact = false,
  allowEmoji = true,
  className,
}: AvatarPickerContentProps) {
  // Read once, on mount: a generated avatar opens on its own style, anything else, such as an
  // emoji, on 'beam'. A later change of the avatar prop does not move the style.
  const [style, setStyle] = useState<AvatarStyle>(() => {
    const current = parseAvatar(avatar);
    return current.type === 'generated' ? current.style : 'beam';
  });
  return (
    <div className={cn('grid gap-3', className)}>
      <div role="group" aria-label="Style" className="flex flex-wrap gap-1.5">
        {AVATAR_STYLES.map((one) => (
          <Button
            key={one}
            size="sm"
            variant={one === style ? 'accent' : 'outline'}
            aria-pressed={one === style}
            onClick={() => setStyle(one)}
          >
            {STYLE_LABELS[one]}
          </Button>
        ))}
      </div>
      <div className={cn('-m-1 grid grid-cols-4 gap-1 p-1', compact && 'max-h-42 overflow-y-auto')}>
        {AVATAR_PALETTES.map((palette) => {
          // Serves both as the value and as the test for the pressed state. A palette is therefore
          // marked only while the style of the current avatar is shown too.
          const choice = serializeAvatar(style, palette.colors);
          return (
            <button
              key={palette.name}
              type="button"
              title={palette.name}
              aria-pressed={choice === avatar}
              onClick={() => onSelect(choice)}
              className="grid justify-items-center gap-1 rounded-2 py-1.5 text-small text-ink-2 hover:bg-hover aria-pressed:bg-selected aria-pressed:font-medium aria-pressed:text-ink"
            >
              <DrawnFace
                aria-hidden
                name={name || 'Agent'}
                style={style}
                colors={palette.colors}
                className="size-12 rounded-full"
              />
              {palette.name}
            </button>
          );
        })}
      </div>
      {allowEmoji && <EmojiField onSelect={onSelect} />}
    </div>
  );
}

function EmojiField({ onSelect }: Pick<AvatarPickerContentProps, 'onSelect'>) {
  const [text, setText] = useState('');
  return (
    <form
      className="flex items-end gap-2 border-t border-line pt-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        if (!text.trim()) return;
        // ' 🤖 ' goes out as '🤖', and the field is emptied for the next one.
        onSelect(text.trim());
        setText('');
      }}
    >
      <Field label="Or use an emoji" className="flex-1">
        <Input value={text} placeholder="e.g. 🤖" onChange={(event) => setText(event.target.value)} />
      </Field>
      <Button type="submit" disabled={!text.trim()}>
        Set
      </Button>
    </form>
  );
}
