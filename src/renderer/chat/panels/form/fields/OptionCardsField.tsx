/*
 * Shows options as a group of radio cards and reports the id of the chosen one. Where the field
 * has a requirement, optionEnabled compares each card's data with the value of another field, so a
 * change elsewhere in the form can disable cards here. If that rules out the chosen card, an
 * effect clears the choice.
 */
import { Check } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { optionEnabled } from '../formValues.ts';
import { asText, type FieldControlProps } from './fieldControl.ts';

/** Offers side by side, of which one is chosen. */
export function OptionCardsField({
  field,
  value,
  values,
  onChange,
  disabled = false,
}: FieldControlProps<'option_cards'>) {
  const { key, label, options, requires, dataAge } = field;
  const chosen = asText(value);
  // Say the other field asks for 5 and the chosen card offers 4: the card is ruled out. An id that
  // matches no option is not, and stays in the value.
  const isRuledOut = options.some(
    (option) => option.id === chosen && !optionEnabled(option, requires, values),
  );
  const clear = useEffectEvent(() => onChange(''));
  // Clearing goes through onChange, so the form's values lose the id too and derived values stop
  // reading that card. Easing the requirement later doesn't bring the choice back.
  useEffect(() => {
    if (isRuledOut) clear();
  }, [isRuledOut]);

  return (
    <div role="radiogroup" aria-label={label} className="space-y-2">
      {dataAge && <p className="text-right text-small text-ink-3">Quotes {dataAge} old</p>}
      {options.map((option) => {
        const isEnabled = optionEnabled(option, requires, values);
        // Also needs isEnabled, so a card that has just been ruled out is not drawn as chosen in
        // the render before the effect clears it.
        const isChosen = option.id === chosen && isEnabled;
        return (
          <label
            key={option.id}
            className={cn(
              'relative block rounded-2 border border-line-2 bg-sheet px-3 py-2 has-focus-visible:outline-2 has-focus-visible:outline-offset-2 has-focus-visible:outline-focus',
              isChosen && 'border-accent bg-selected',
              isEnabled ? 'hover:bg-hover' : 'text-ink-3',
            )}
          >
            <input
              type="radio"
              name={key}
              value={option.id}
              checked={isChosen}
              disabled={disabled || !isEnabled}
              onChange={() => onChange(option.id)}
              className="absolute inset-0 appearance-none opacity-0"
            />
            <span className="flex items-center gap-2 font-medium">
              <span className="min-w-0 flex-1 wrap-anywhere">{option.label}</span>
              {isChosen && <Check className="text-accent-ink" />}
            </span>
            {option.description && <span className="block text-small text-ink-2">{option.description}</span>}
            {option.stats && option.stats.length > 0 && (
              <span className="mt-1.5 grid grid-cols-2 gap-x-4 gap-y-1 sm:grid-cols-4">
                {option.stats.map((stat) => (
                  <span key={stat.label}>
                    <span className="block text-micro text-ink-3">{stat.label}</span>
                    <span className="font-semibold">{stat.value}</span>
                  </span>
                ))}
              </span>
            )}
            {!isEnabled && requires && (
              <span className="mt-1 block text-small">
                Unavailable for the selected {requires.field} requirement.
              </span>
            )}
          </label>
        );
      })}
    </div>
  );
}
