import { createContext, useContext } from 'react';
import { Money } from '#renderer/ui/Money.tsx';
import { moneyOfSmallUnits, type ArgPath } from '#shared/approval/index.ts';

interface RequestOfValues {
  args: Record<string, unknown>;
  /** What the service says of its numbers, by the names that lead to them. */
  told: Record<string, string>;
  /** What its ids stand for. */
  names: Record<string, string>;
}

/** The request that a value belongs to: alone a number may be dollars, cents or days, and an id anybody. */
export const RequestOfValuesContext = createContext<RequestOfValues>({ args: {}, told: {}, names: {} });

interface NumberProps {
  value: number;
  path: ArgPath;
}

export const NumberValue = (props: NumberProps) => (
  <>
    {props.value} <NumberMeaning {...props} />
  </>
);

/** What a number counts: as money where that is certain, and else in the service's own words. */
export function NumberMeaning({ value, path }: NumberProps) {
  const { args, told } = useContext(RequestOfValuesContext);
  const words = told[path.filter((step) => typeof step === 'string').join('.')];
  if (!words) return null;
  const money = moneyOfSmallUnits(value, words, args);
  return money ? (
    <>
      = <Money {...money} />
    </>
  ) : (
    <span className="text-small text-ink-3">“{words}”</span>
  );
}
