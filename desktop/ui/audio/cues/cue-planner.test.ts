/*
 * Checks where translations are cut into cues, how the source is shared out among them, and which
 * inputs are refused. Most cases stand in tables, and a loop registers one test per row, so a
 * failure names its own text. The font size of a row sets the width budget and so decides where a
 * text overflows. The expected cues are exact strings, so a change to the widths, the ranks or the
 * scoring can move cuts in many rows at once. The word ends come from `Intl.Segmenter`, so the
 * results also rest on its dictionaries.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findAtomicSpans } from './atomic-spans.ts';
import { segmentVisualGraphemes, subtitleVisualBudget } from './cue-boundaries.ts';
import { buildCuePlanEntries, planSynchronizedCues } from './cue-planner.ts';

const LONG =
  'This is a deliberately long translated subtitle used only for packaged user-interface layout verification. It must wrap cleanly without clipping, overlapping controls, or creating horizontal scrolling.';
const LONG_SOURCE =
  '这是一条特意写得很长的字幕，只用来检查界面排版。它必须整齐换行，不能被截断，也不能遮挡控件或者出现横向滚动。';
const textsOf = (text: string, fontSize: number) =>
  planSynchronizedCues(text, '', { fontSize }).map((cue) => cue.translatedText);

test('a long sentence is cut where it reads best, and its source in the same proportions', () => {
  const cues = planSynchronizedCues(LONG, LONG_SOURCE, { fontSize: 18 });
  // The budget is 48, and one rank is worth 0.16 of it, 7.68. In the second cue the comma after
  // "controls" scores 37.38 + 3 × 7.68 = 60.42. The space after "creating" lies further on but
  // scores only 43.62 + 2 × 7.68 = 58.98, so the cue ends at the comma.
  assert.deepEqual(
    cues.map(({ sequence, total, translatedText }) => `${sequence}/${total} ${translatedText}`),
    [
      '1/3 This is a deliberately long translated subtitle used only for packaged user-interface layout',
      '2/3 verification. It must wrap cleanly without clipping, overlapping controls,',
      '3/3 or creating horizontal scrolling.',
    ],
  );
  // The first cue has 46.46 of the 100.68 units of all cues, which puts its share at 23.4 of the
  // source's 50.7. The first "。" ends at 22.68, close by and with the highest rank.
  assert.equal(cues[0]!.sourceText, '这是一条特意写得很长的字幕，只用来检查界面排版。');
  // Nothing of the source may be lost or repeated. Plain joining works here because this source
  // has no spaces that trimming could remove.
  assert.equal(cues.map((cue) => cue.sourceText).join(''), LONG_SOURCE);
});

/**
 * The sizes lie on both sides of 52 px, where the budget falls from 21 to 10. The Thai word has
 * only five graphemes, as its marks add no width, and so fits the 7 units at 72 px.
 */
const oneCue = [
  [34, '这款支持快速发货，今天下单更优惠。'],
  [51, '今なら送料無料です。'],
  [52, '지금 주문하세요.'],
  [72, 'ซื้อเลย'],
  [34, 'اطلب الآن والشحن مجاني.'],
  [34, 'New launch 🎉 Free shipping 🚚'],
  [51, 'Only US$29.90 today.'],
  [52, 'SKU AB-120.'],
] as const;
// The added space and line break must not reach the cue. With a single cue, the source stays
// whole.
for (const [fontSize, text] of oneCue)
  test(`at ${fontSize} px "${text}" is one cue`, () =>
    assert.deepEqual(planSynchronizedCues(` ${text}\n`, '立即买', { fontSize }), [
      { translatedText: text, sourceText: '立即买', sequence: 1, total: 1 },
    ]));

/**
 * The limits in the error are those after correction: without a font size the budget is 32, 2.9
 * cues become 2, and 0 cues become 1. `requiredCues` is the count of the greedy plan, the fewest
 * cues that would hold the text.
 */
const refused = [
  ['……！！！', {}, { code: 'non-speech-cue', visualBudget: 32, maxCues: 6 }],
  ['A'.repeat(2049), { maxCues: 2.9 }, { code: 'input-too-long', maxCues: 2 }],
  ['https://shop.example/products/thermos', { fontSize: 72 }, { code: 'atomic-span-exceeds-budget', visualBudget: 7 }],
  [
    'This sentence contains enough separate spoken words to require several safe subtitle cues at the largest supported font size.',
    { fontSize: 72, maxCues: 0 },
    { code: 'cue-limit-exceeded', maxCues: 1, requiredCues: 12 },
  ],
] as const;
// `assert.throws` compares just the properties listed, so a row can leave out facts that do not
// matter to it.
for (const [text, options, expected] of refused)
  test(`refuses with ${expected.code}`, () =>
    assert.throws(() => planSynchronizedCues(text, '', options), {
      name: 'SynchronizedSubtitlePlanningError',
      ...expected,
    }));

const unbreakable = [
  ['Only US$29.90 today.', 'US$29.90 today'],
  ['It is EUR 1.299,50 / kg now', 'EUR 1.299,50 / kg'],
  ['السعر ٩٩ ر.س فقط', '٩٩ ر.س'],
  ['See www.shop.example/a?b=1，好吗', 'www.shop.example/a?b=1'],
  ['Model X1.PRO.2 ships', 'X1.PRO.2'],
  ['截至 2026 年 12 月 31 日 有效', '2026 年 12 月 31 日'],
  ['Until Sept 3rd, 2026.', 'Sept 3rd, 2026'],
  ['Until 3 March 2026.', '3 March 2026'],
  ['Please don’t put it in a microwave', 'don’t put it in a'],
  ['Das ist keine echte Seide.', 'keine echte Seide'],
  ['Это не настоящий шёлк.', 'не настоящий шёлк'],
  ["Ce n'est vraiment pas du cuir véritable", "n'est vraiment pas du cuir"],
  ['هذا ليس جلدا.', 'ليس جلدا'],
  ['这个绝对不能进微波炉。', '绝对不能进微波炉'],
  ['返品できない商品', 'できない'],
  ['환불하지 않습니다', '하지 않습니다'],
  ['สินค้าไม่รับคืน ครับ', 'ไม่รับคืน'],
] as const;
for (const [text, piece] of unbreakable)
  test(`"${piece}" is unbreakable`, () => {
    const pieces = findAtomicSpans(text).map(({ start, end }) => text.slice(start, end));
    // Patterns overlap, and a text can yield further spans, so the piece only has to be among
    // them.
    assert.ok(pieces.includes(piece), pieces.join(' | '));
  });

/**
 * The budget is 10 at 52 and 56 px, 23 at 48 px and 7 at 72 px. The rows with "vuelta...y" and
 * "toll.Jetzt" show the opposite case: those dots end a thought, so a cut may follow them even
 * without a space.
 */
const steppedAround = [
  [52, 'Grab one, US$29.90 today', ['Grab one,', 'US$29.90 today']],
  [52, 'Hari ini cuma Rp 99.000 saja', ['Hari ini cuma', 'Rp 99.000 saja']],
  [52, '今日はたったの2万4000円です', ['今日はたったの', '2万4000円です']],
  [52, '오늘은 단돈 1만 2천 원입니다', ['오늘은 단돈', '1만 2천 원입니다']],
  [56, 'Die Jacke passt z. B. zu Jeans', ['Die Jacke passt', 'z. B. zu Jeans']],
  [56, 'These are my Dr. Martens boots', ['These are my', 'Dr. Martens boots']],
  [52, 'We are back at 8 p.m. tomorrow', ['We are back at', '8 p.m. tomorrow']],
  [52, 'It ships to the U.S. and Canada', ['It ships to the', 'U.S. and Canada']],
  [52, 'Estamos de vuelta...y hoy', ['Estamos de vuelta...', 'y hoy']],
  [52, 'Das ist toll.Jetzt kaufen', ['Das ist toll.', 'Jetzt kaufen']],
  // "ワイヤレスノイズキャンセリングヘッドホンなのに" is wider than a subtitle, but the price isn't.
  [
    48,
    '皆さんに大人気でお値段は12万8000円のところ半額です、ワイヤレスノイズキャンセリングヘッドホンがとても人気です。',
    [
      '皆さんに大人気でお値段は',
      '12万8000円のところ半額です、',
      'ワイヤレスノイズキャンセリングヘッドホンが',
      'とても人気です。',
    ],
  ],
  [
    48,
    'ご注文が多いため、発送は12月31日から順番に行います。',
    ['ご注文が多いため、', '発送は12月31日から順番に行います。'],
  ],
  [
    48,
    'Este precio especial es válido hasta el 31 de diciembre a medianoche.',
    ['Este precio especial es válido hasta el', '31 de diciembre a medianoche.'],
  ],
  [48, '新しい商品のご紹介は今夜9時30分から始まります。', ['新しい商品のご紹介は今夜', '9時30分から始まります。']],
  [
    48,
    'こちらのスマートウォッチの充電は1時間30分で完了します。',
    ['こちらのスマートウォッチの充電は', '1時間30分で完了します。'],
  ],
  [
    48,
    'Este conjunto volta ao preço normal em 1º de janeiro de 2027.',
    ['Este conjunto volta ao preço normal em', '1º de janeiro de 2027.'],
  ],
  [
    48,
    'Ce prix du Nouvel An est valable ce soir à 20 h 30 précises.',
    ['Ce prix du Nouvel An est valable ce soir à', '20 h 30 précises.'],
  ],
  [
    48,
    'このシャンプーは昨年の売上ランキングで第1位になりました。',
    ['このシャンプーは昨年の売上ランキングで', '第1位になりました。'],
  ],
  [72, '今天只要九块九包邮哦', ['今天只要', '九块九包邮哦']],
  [72, '这款三明治机百分之百好用', ['这款三明治机', '百分之百好用']],
] as const;
for (const [fontSize, text, cues] of steppedAround)
  test(`a cut steps around the price, time or abbreviation of "${text}"`, () =>
    assert.deepEqual(textsOf(text, fontSize), cues));

/**
 * In the second row, the 21 signs up to "水が" leave room for "漏れ" in the budget of 23. The cut
 * still comes before it, because "ません" must not begin a cue.
 */
const japanesePhrases = [
  [34, 'この商品は電子レンジでは使えませんが、食器洗い機には', '対応しています。'],
  [48, 'このボトルはバッグの中で逆さまにしても水が', '漏れません。'],
  [48, 'こちらはワイヤレスイヤホンと', 'モバイルバッテリーのセットになっています。'],
  [48, 'Wi-Fiがなくてもスマートフォンから簡単に', '操作することができます。'],
  [48, '色はベージュ、グレー、ネイビーの三色から', 'お選びいただけます。'],
  [48, '本日ご注文の方にはもれなく充電用の', 'USBケーブルが付いてきます。'],
  [48, '付属のケーブルで充電すると二時間で', '満タンになります。'],
  [48, 'こちらのバッグは電子レンジも食洗機も', '使えるので、贈り物にも最適です。'],
  [48, '届いた商品に問題があれば、いつでも', 'お問い合わせください。'],
  [34, 'プレゼントを探している方には、特にこちらの赤いセットが', 'おススメです。'],
  [34, '専用のケースとフィルムも二枚付いて、送料も', '全部込みでこのお値段です。'],
  [48, '乾いた髪に少しなじませて、三分たったら水で', '洗い流してください。'],
  [34, '今日だけ三千円以上お買い上げのお客様にはもれなく', '子ども用リュックをプレゼントいたします。'],
  [48, '毎日たくさんのご注文をいただいている', 'iPhone用の充電ケーブルです。'],
  [40, '本日最後にご紹介するのは、キャンプでも使える', '折りたたみ式の椅子です。'],
  [48, '洗いやすくて軽いので、', 'アウトドア用ランタンとしても人気があります。'],
  [34, 'クーポンを使うとさらに九百円引きになりますので、', '忘れずに受け取ってください。'],
] as const;
// The input is the two cues joined without a space, so a row fits here only if its text has no
// space at the cut.
for (const [fontSize, ...cues] of japanesePhrases)
  test(`a cut leaves the phrase "${cues[1]}" whole`, () => assert.deepEqual(textsOf(cues.join(''), fontSize), cues));

/**
 * "1만2천900원입니다" is 9.1 wide, but the budget at 64 px is 8. Only then does `splitIntoVisualCues`
 * fall back to the places between the words of a price.
 */
const tooWide = [
  [64, '가격은 1만2천900원입니다', ['가격은 1만2천', '900원입니다']],
  [72, '原价两万四千块，1万2千8百块一套', ['原价两万四千块', '，1万2千', '8百块一套']],
] as const;
for (const [fontSize, text, cues] of tooWide)
  test(`at ${fontSize} px the price of "${text}" has no room, and is cut`, () =>
    assert.deepEqual(textsOf(text, fontSize), cues));

// The seven characters fill the budget of 7, and the "！" adds 0.34. The place before the sign
// ranks below 0, so the cut moves back and "礼" goes along with it.
test('a cut leaves no cue of punctuation alone', () =>
  assert.deepEqual(textsOf('今天下单送好礼！', 72), ['今天下单送好', '礼！']));

// 99 px counts as 72 px: 560 / 72 gives 7, whereas 560 / 99 would end at the lower limit of 6.
test('the budget follows the font size, and halves at 52 px', () =>
  assert.deepEqual([10, 24, undefined, 51, 52, 99].map(subtitleVisualBudget), [48, 46, 32, 21, 10, 7]));

test('a source too short to divide goes to the first cues, and blank texts make no cue', () => {
  const entries = buildCuePlanEntries(['One,', ' ', 'two,', 'three.'], '好的');
  // The blank text is dropped, which leaves three cues for two characters. After "好" no place to
  // cut remains, so the second cue takes the rest and the third gets an empty piece.
  assert.deepEqual(
    entries.map((entry) => entry.sourceText),
    ['好', '的', ''],
  );
  assert.deepEqual(planSynchronizedCues(' \n'), []);
});

test('no subtitle begins with the sign that ends the one before it', () => {
  for (const text of [
    'Today only, we ship it within 24 hours, the zipper is very smooth, you can wash it in the machine.',
    "Nous l'expédions sous 24 heures ! Il ne reste que quelques pièces dans l'entrepôt ! Elle vous garde au chaud.",
    'El color no se destiñe, amigos. Lo enviamos en 24 horas... La cremallera es muy suave.',
    'نرسلها خلال 24 ساعة، بقيت قطع قليلة في المستودع، تبقيك دافئا في الشتاء.',
  ])
    for (const fontSize of [28, 34, 48]) {
      const [, ...later] = textsOf(text, fontSize);
      // If the text fitted into one cue, the loop below would check nothing and the test would
      // pass without proof.
      assert.ok(later.length > 0);
      for (const cue of later) assert.match(cue, /^[\p{L}\p{N}]/u);
    }
});

test('no source begins with the sign that ends the one before it', () => {
  for (const [translation, source] of [
    ['The fabric is 100 percent cotton, and very soft.', '面料是100%纯棉，非常柔软。'],
    ['Was ¥199, today 3 for just 9.9 — buy 3, get 2 free!', '原价一百九十九，今天三件只要九块九，买三送二。'],
  ] as const) {
    const sources = planSynchronizedCues(translation, source, { fontSize: 48 }).map((cue) => cue.sourceText);
    assert.equal(sources.length, 2);
    // Only a letter will do, so neither "，" nor a "%" parted from its "100" can begin the second
    // piece.
    assert.match(sources[1]!, /^\p{L}/u);
  }
});

test('without a segmenter the graphemes are still whole', (t) => {
  const text = 'é👨‍👩‍👧👍🏽🇨🇳🇺🇸1️⃣ซื้อ';
  // Taken before the mock, while the real segmenter still sets the standard. The two flags side by
  // side test that regional indicators are read in pairs.
  const expected = segmentVisualGraphemes(text);
  // `segmentVisualGraphemes` looks up `Intl.Segmenter` at each call, so the next call uses the
  // pattern instead. The test context restores the property afterwards.
  t.mock.property(Intl, 'Segmenter', undefined as never);
  assert.deepEqual(segmentVisualGraphemes(text), expected);
});
