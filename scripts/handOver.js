// Runs on the project's own Node: tells the Tavrin that works on a data folder that a newer one is here.
import { sendArgs } from '../src/main/platform/instance/handOver.ts';
import { readInstanceAddress } from '../src/main/platform/instance/instanceAddress.ts';

const address = await readInstanceAddress(process.argv[2]);
process.exitCode = address && (await sendArgs(address, [])) ? 0 : 1;
