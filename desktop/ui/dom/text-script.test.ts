/*
 * Checks the reading direction chosen for texts that mix scripts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scriptAttributes } from './text-script.ts';

/**
 * With "20 kg", 5 of the 7 letters are Arabic, and 5 * 2 > 7 gives rtl.
 */
const cases = {
  'iPhone 15 Pro Max متوفر الآن': 'rtl',
  'Nike Air במבצע היום': 'rtl',
  'Samsung Galaxy S24 Ultra فقط امروز': 'rtl',
  'السعر 20 kg': 'rtl',
  'iPhone مُتَوَفِّرٌ': 'rtl',
  'how much is the شاورما': 'ltr',
  '这款有清真认证（حلال）吗': 'ltr',
  'iPhone 15 Pro!': 'ltr',
  '20:30': 'ltr',
};
for (const [text, direction] of Object.entries(cases))
  test(`"${text}" reads ${direction}`, () => assert.equal(scriptAttributes(text).dir, direction));
