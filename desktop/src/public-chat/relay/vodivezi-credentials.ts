// What the VodIvezi relay needs to read a TikTok room and to answer in it.
import { plainLine, plainString } from '../../shared/text.ts';
import { asRecord } from '../../shared/values.ts';

export interface VodIveziCredentials {
  readonly apiKey: string;
  /** The seller's TikTok login, as the value of a cookie header. */
  readonly sessionCookie: string;
}

const REQUIRED_COOKIES = ['sessionid', 'tt-target-idc'];

function cookieNames(header: string): string[] {
  return header.split(';').map((pair) =>
    pair
      .slice(0, Math.max(0, pair.indexOf('=')))
      .trim()
      .toLowerCase(),
  );
}

export function validateVodIveziCredentials(input: unknown): VodIveziCredentials {
  const given = asRecord(input);
  const apiKey = plainLine(given.apiKey, 1024);
  if (!apiKey) throw new Error('请填写 VodIvezi API Key');

  // Sellers paste the line from the browser's tools, with the header's name in front.
  const pasted = typeof given.sessionCookie === 'string' ? given.sessionCookie : '';
  const sessionCookie = plainString(pasted.replace(/^\s*cookie\s*:/i, ''), 16_384);
  if (!sessionCookie || /[\r\n]/.test(sessionCookie)) throw new Error('请填写一行有效的 TikTok 登录 Cookie');

  const names = cookieNames(sessionCookie);
  if (!REQUIRED_COOKIES.every((name) => names.includes(name)))
    throw new Error('TikTok 登录 Cookie 至少需要 sessionid 和 tt-target-idc');
  return { apiKey, sessionCookie };
}
