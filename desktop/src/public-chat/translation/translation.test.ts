import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../base/testing/until.ts';
import type { SavedConnections } from '../../shared/providers/provider-types.ts';
import { chatRig } from '../testing/chat-rig.ts';
import { detectPublicChatLanguage } from './language-detection.ts';
import { assessPublicChatTranslationOutput } from './output-assessment.ts';
import { accessOf, createPublicChatTranslationConnectionResolver } from './translation-connection.ts';

test('a language is told by script, then by what only Vietnamese writes, then by words', () => {
  // Expected values are the code, a space and the confidence. An undetected language has an empty
  // code, hence the leading space in `' unknown'`. The NFD entry writes its accents as separate
  // characters and must give the same result as composed text.
  const cases = {
    買いたい: 'ja high',
    你好: 'zh high',
    สวัสดี: 'th high',
    'كم السعر؟': 'ar high',
    'قیمتش چنده؟': ' unknown',
    'یہ کتنے کا ہے': ' unknown',
    'Сколько стоит?': 'ru high',
    'Скільки коштує?': ' unknown',
    'ĐẸP QUÁ': 'vi high',
    'năm đôi': 'vi high',
    ['cỡ nào'.normalize('NFD')]: 'vi high',
    'giá bao nhiêu': 'vi high',
    '¿Cuánto cuesta?': 'es medium',
    'cuanto cuesta el envio': 'es high',
    'qual é o preço': 'pt medium',
    'où acheter': 'fr high',
    'Cât costă?': ' unknown',
    'može discount? dođite': ' unknown',
    'xin chào': ' unknown',
    'how much': 'en high',
    price: 'en medium',
    'mau order size M': 'en medium',
    berapa: ' unknown',
    'berapa harganya': 'id high',
    '!!!': ' unknown',
  };
  for (const [comment, expected] of Object.entries(cases)) {
    const { code, confidence } = detectPublicChatLanguage(comment);
    assert.equal(`${code} ${confidence}`, expected, comment);
  }
});

test('two English words of a shop are surely English only in an English sale', () => {
  // The second argument is the language of the sale. The same comment is judged in an English and
  // an Indonesian one.
  const confidences = ['en', 'id'].map((sale) => detectPublicChatLanguage('shipping price?', sale).confidence);
  assert.deepEqual(confidences, ['high', 'medium']);
});

test('in a sale in a language that the chat lacks, its words are not taken for those of another one', () => {
  // Each case holds the language of the sale, the comment and the expected code, where an empty
  // code means that no language is claimed. "quanto costa?" must not become Portuguese in an
  // Italian sale, while "quanto custa?" in a German one still is.
  const cases = [
    ['it', 'quanto costa?', ''],
    ['it', 'quanto costa e quando arriva?', ''],
    ['it', 'how much', 'en'],
    ['pl', 'po ile?', ''],
    ['fil', 'magkano po', 'tl'],
    ['de', 'quanto custa?', 'pt'],
  ] as const;
  for (const [sale, comment, code] of cases) assert.equal(detectPublicChatLanguage(comment, sale).code, code, comment);
});

test('in a Japanese sale, Han characters without kana are Chinese or Japanese by their form, and unsure where both write so', () => {
  // Grouped by expected result. The last group holds words on which neither language may be
  // claimed with high confidence.
  const cases = {
    'ja high': ['送料込？', '在庫有？', '希望価格', '大丈夫？', '綺麗'],
    'zh high': [
      '有折扣',
      '加微信',
      '两件',
      '黑色',
      '有大碼',
      '好漂亮',
      '太便宜了',
      '我要一件',
      '下單了',
      '看不到',
      '有没有',
      '沒有',
      '小姐姐',
    ],
    'ja medium': ['東京', '了解', '大好評', '是非', '看板娘', '旦那用', '不要', '尺寸'],
  };
  for (const [expected, comments] of Object.entries(cases))
    for (const comment of comments) {
      const { code, confidence } = detectPublicChatLanguage(comment, 'ja');
      assert.equal(`${code} ${confidence}`, expected, comment);
    }
});

test("a model's control text is no translation", () => {
  // A mark at the very end is cut off first, so a lone one leaves an empty text, while one with
  // words behind it stays and is refused. Role names count just at the start, which lets "the
  // system:" pass. The escape character is looked for in the raw output.
  const cases = {
    'Assistant : hi': 'provider-role-prefix',
    'hi<|im_start|>assistant': 'provider-control-token',
    'hi<|endofcontent|> there': 'provider-control-token',
    '<|endofcontent|>': 'empty-output',
    '```json\n{"role": "x"}': 'provider-tool-envelope',
    '译文：你好': 'provider-wrapper',
    'a\u001bb': 'control-character',
    ' ': 'empty-output',
    'the system:\nfine': 'passed',
  };
  for (const [output, code] of Object.entries(cases))
    assert.equal(assessPublicChatTranslationOutput(output).code, code);
});

test('the marks with which a model ends its translation are left out', () => {
  // With the 16 characters of the first mark, this makes 1006. A single cut at 1000 would leave a
  // broken mark that no longer matches, so the marks must go before the final cut. The second text
  // shows that ordinary brackets and bars survive.
  const long = 'x'.repeat(990);
  for (const text of ['hi', 'a <b> |c|', long])
    for (const marks of ['<|endofcontent|>', ' <|im_end|>\n<|endofcontent|> \n'])
      assert.equal(assessPublicChatTranslationOutput(text + marks).text, text);
});

test('the key goes only to the official host of its region and workspace', () => {
  // Goes through `accessOf`, so the check of the config runs as it does for a real request.
  const endpoint = (config: object) => accessOf({ credentials: { apiKey: 'key' }, config }).endpoint;
  assert.match(endpoint({ region: 'singapore' }), /^https:\/\/dashscope-intl\.aliyuncs\.com\/compatible-mode/);
  assert.match(endpoint({ workspaceId: 'shop' }), /^https:\/\/shop\.cn-beijing\.maas\.aliyuncs\.com\//);
  assert.match(endpoint({ workspaceId: 'own.example:443' }), /^https:\/\/dashscope\.aliyuncs\.com\//);
  // A host of one's own, even when confirmed, an official host of another region, and an address
  // marked as rejected.
  const refused = [
    { realtimeWsUrl: 'wss://own.example/', advancedRealtimeWsConfirmed: true },
    { ttsWsUrl: 'wss://dashscope-intl.aliyuncs.com/' },
    { ttsWsRejected: true },
  ];
  for (const config of refused) assert.throws(() => endpoint(config), /同域的 API 连接/);
});

test('the resolver takes the selected Qwen connection or the only one, for the same member', async () => {
  // Shared by the resolvers below, so that a test can change the member while one is waiting.
  let scope = 'member';
  function resolve(ids: string[], voiceConnectionId: string | null) {
    const connections = ids.map((id) => ({
      id,
      provider: 'qwen',
      protocolKind: 'qwen-livetranslate-realtime',
      config: {},
    }));
    return createPublicChatTranslationConnectionResolver({
      getScope: () => scope,
      getApiConnections: () =>
        ({ connections, selection: {}, resolved: { voiceConnectionId } }) as unknown as SavedConnections,
      // The id serves as the key, so the returned key tells which connection was chosen.
      getConnectionCredentials: async (apiKey) => ({ apiKey }),
      getCredentials: async () => ({ apiKey: 'unsaved' }),
      getConfig: () => ({}),
    })().then(({ credentials }) => credentials?.apiKey);
  }
  assert.equal(await resolve(['a', 'b'], 'b'), 'b');
  // The selected id belongs to no usable connection, so the only one is taken.
  assert.equal(await resolve(['a'], 'volcengine'), 'a');
  assert.equal(await resolve([], null), 'unsaved');
  await assert.rejects(resolve(['a', 'b'], null), /多条千问 API 连接/);
  // An async function runs up to its first wait at once, so the account is already marked when
  // `scope` changes in the next line. Awaiting `pending` before that would leave nothing to
  // detect.
  const pending = resolve([], null);
  scope = 'another';
  await assert.rejects(pending, /会员账号已变化/);
});

test('each fault of the model has its own text, and nothing is asked twice', async (t) => {
  const { translator, model, clock } = await chatRig(t);
  const translate = () => translator.translate({ text: 'hello', targetLanguage: 'zh' });
  // Names a fault, or gives the message itself, with the text that the seller must see. The three
  // billing faults share one text.
  const cases = [
    ['status-403', /鉴权失败/],
    ['wrong-workspace', /业务空间 ID/],
    ['arrears', /欠费/],
    ['free-tier-spent', /欠费/],
    ['bill-overdue', /欠费/],
    // The host also carries the voice, and must not search it for minutes.
    ['long-refusal', /HTTP 400/],
    ['status-429', /请求过多/],
    ['status-500', /HTTP 500/],
    ['redirect', /网络失败/],
    ['not-json', /没有返回有效结果/],
    ['cut-off-body', /没有返回有效结果/],
    ['oversized-body', /没有返回有效结果/],
    ['no-choices', /疑似控制指令/],
    ['length-limit', /弹幕翻译后太长/],
    [{ content: 'Translation: 你好' }, /疑似控制指令/],
  ] as const;
  for (const [fault, text] of cases) {
    model.faults.push(fault);
    await assert.rejects(translate(), text);
  }
  // The same fault as above, but from a Chinese source: now the seller is asked to shorten the
  // reply.
  model.faults.push('length-limit');
  const reply = { text: '好'.repeat(60), sourceLanguage: 'zh', targetLanguage: 'my' };
  await assert.rejects(translator.translate(reply), /请缩短中文回复/);
  model.faults.push('stalled-body');
  const stalled = translate();
  // The fault is taken when the request has reached the model. Moving the clock sooner could miss
  // the timer.
  await until(() => model.faults.length === 0);
  // No `timeoutMs` was given, so this also holds the default limit to ten seconds at most.
  clock.tick(10_000);
  await assert.rejects(stalled, /公屏翻译超时/);
  // One request for each of the 15 cases, plus the length limit and the stalled body: 17. A retry
  // would raise the number.
  assert.equal(model.requests.length, cases.length + 2);
});
