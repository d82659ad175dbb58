/** Whether an address is an IPv4 address that anybody on the internet can reach. Blocks count as a whole. */
export function publicSourceAddress(address: string): boolean {
  const numbers = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(address)?.slice(1).map(Number);
  if (!numbers || numbers.some((number) => number > 255)) return false;
  const [a = 0, b = 0] = numbers;
  switch (a) {
    case 0:
    case 10:
    case 127:
      return false;
    case 100:
      return b < 64 || b > 127;
    case 169:
      return b !== 254;
    case 172:
      return b < 16 || b > 31;
    case 192:
      return b !== 0 && b !== 168;
    case 198:
      return b !== 18 && b !== 19 && b !== 51;
    case 203:
      return b !== 0;
    default:
      return a < 224;
  }
}
