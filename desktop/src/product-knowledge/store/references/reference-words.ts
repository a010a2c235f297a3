// The words by which a speaker or a viewer points at a product without naming it.

const DEMONSTRATIVE = /这个|这款|这一款|它|该商品|本商品|本款|这件|这一个/;

/** Words that mean another product than the one in view, or several. */
const AMBIGUOUS = [
  /那个|那款|那件|那一个|另一个|另一款|另一件|另外一个|另外一款|这些|那些|它们|两者|二者|二选一|两款有什么区别/,
  /[这那][两俩2几][款个件套台瓶包]/,
  /哪一?[个款](?:更|比较)?(?:好|合适|适合)/,
  /\b(?:which (?:one|product|item)(?: is)? better|which is better|difference between)\b/i,
  /\b(?:compare (?:these|those|them)|both products?)\b/i,
  /cu[aá]l es mejor|diferencia entre|comparar est[oa]s/i,
  /qual [eé] melhor|diferen[cç]a entre/i,
  /comparer (?:ces|les deux)|diff[eé]rence entre/i,
  /welches ist besser|unterschied zwischen|vergleiche (?:diese|beide)/i,
  /(?:どちら|どれ)が(?:いい|良い)|違いは|比較して/,
  /(?:어느 것이|어떤 게) 더 [좋나]|차이가 뭐|비교해/,
  /أيهما أفضل/,
  /ما الفرق بين/,
  /कौन सा बेहतर|अंतर क्या/,
  /какой лучше|в чем разница/i,
];

export const hasDemonstrative = (text: string) => DEMONSTRATIVE.test(text);

export const hasAmbiguousProductReference = (text: string) => AMBIGUOUS.some((words) => words.test(text));
