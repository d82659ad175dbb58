import { isRecord, textOf } from '../isRecord.ts';

type Args = Record<string, unknown>;

/** The object of a vendor request that holds the vendor: the arguments, or their `params`. */
const requestOf = (args: Args): Args => (isRecord(args.params) ? args.params : args);

/** The display name of the vendor that a request adds. */
export function vendorNameFromArgs(args: Args): string | undefined {
  const { vendor } = requestOf(args);
  return isRecord(vendor) ? textOf(vendor.DisplayName) : undefined;
}

/** The same request under another vendor name. Fails on a blank name, and where there is no name to change. */
export function withVendorName(args: Args, name: string): Args {
  const DisplayName = name.trim();
  if (DisplayName === '' || vendorNameFromArgs(args) === undefined) {
    throw new Error('A vendor name is required');
  }
  const request = requestOf(args);
  const renamed = { ...request, vendor: { ...(request.vendor as Args), DisplayName } };
  return request === args ? renamed : { ...args, params: renamed };
}
