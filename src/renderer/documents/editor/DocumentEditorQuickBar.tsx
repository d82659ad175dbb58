/*
 * Draws the formatting bar above the document's text. The real buttons come through `Afterwards`,
 * and until then `Rows` holds their height so that the text below does not move. When AI is
 * enabled, two more buttons end the bar and pass their action to the host, which does the work.
 */
import {
  BasicTextStyleButton,
  BlockTypeSelect,
  ColorStyleButton,
  CreateLinkButton,
  FormattingToolbar,
  NestBlockButton,
  TextAlignButton,
  UnnestBlockButton,
  useComponentsContext,
} from '@blocknote/react';
import { ListCollapse, Sparkles } from 'lucide-react';
import type { AiAssistAction } from '#shared/schemas/aiAssist.ts';
import { Afterwards } from '#renderer/ui/Afterwards.tsx';

export interface QuickBarProps {
  aiEnabled?: boolean;
  /**
   * Without a handler the AI buttons are still drawn when `aiEnabled` is set, but a click does
   * nothing.
   */
  onAiQuickAction?: (action: AiAssistAction) => void;
}

/**
 * Hidden from screen readers, as it only parts the groups for the eye.
 */
const Separator = () => <span aria-hidden className="mx-1 h-4 w-px bg-line" />;

/** As high as the buttons will be, which need more rows where the text is narrow. */
const Rows = () => (
  <div className="@container">
    <div className="h-7 @max-[36.75rem]:h-14.5 @max-[18.25rem]:h-22" />
  </div>
);

/** Always in view above the text. Its buttons take longer to draw than a page of that. */
export function DocumentEditorQuickBar({ aiEnabled = false, onAiQuickAction }: QuickBarProps) {
  // The border and padding stand outside `Afterwards`, so they are the same before and after. The
  // placeholder's heights count rows of 7 with gaps of 0.5: two rows make 14.5 and three make 22.
  // Adding or removing a button can move the widths at which the bar wraps, and those in `Rows`
  // must follow.
  return (
    <div className="quick-bar shrink-0 border-b border-line px-2 py-1">
      <Afterwards placeholder={<Rows />}>
        <FormattingToolbar>
          <BlockTypeSelect />
          <Separator />
          {(['bold', 'italic', 'underline', 'strike', 'code'] as const).map((style) => (
            <BasicTextStyleButton key={style} basicTextStyle={style} />
          ))}
          <Separator />
          <ColorStyleButton />
          <CreateLinkButton />
          <Separator />
          {(['left', 'center', 'right'] as const).map((side) => (
            <TextAlignButton key={side} textAlignment={side} />
          ))}
          <NestBlockButton />
          <UnnestBlockButton />
          {aiEnabled && <DocumentEditorAiToolbarButtons onAiQuickAction={onAiQuickAction} />}
        </FormattingToolbar>
      </Afterwards>
    </div>
  );
}

/**
 * `as const` keeps each action a literal type, which the handler's `AiAssistAction` parameter
 * requires.
 */
const AI_BUTTONS = [
  { action: 'improve_writing', label: 'Improve the whole document', icon: Sparkles },
  { action: 'summarize', label: 'Add a summary', icon: ListCollapse },
] as const;

function DocumentEditorAiToolbarButtons({ onAiQuickAction }: QuickBarProps) {
  // Takes the button from the surrounding BlockNote view, so it matches the toolbar's own. Outside
  // such a view there is no context, and nothing is drawn.
  const Button = useComponentsContext()?.FormattingToolbar.Button;
  if (!Button) return null;
  return (
    <>
      <Separator />
      {AI_BUTTONS.map(({ action, label, icon: Icon }) => (
        <Button
          key={action}
          className="bn-button"
          label={label}
          mainTooltip={label}
          icon={<Icon />}
          onClick={() => onAiQuickAction?.(action)}
        />
      ))}
    </>
  );
}
