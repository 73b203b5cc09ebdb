/** What people put into prompts that isn't markdown, though it looks like it. */
export const PLAIN_TEXTS = [
  // code
  'def __init__(self, *args, **kwargs): self._x_ = args',
  'if __name__ == "__main__":\n    print(f"{a_b_c}")',
  'const f = <T,>(a: T[]) => a.map((_, i) => `x_\\n`)',
  "SELECT *, a.* FROM `t_a` WHERE x_1 <> '_' AND y * 2 > 3",
  'char *a, **b; /* both */ int c = *a * *b;',
  '/**\n * Adds _one_\n * @param {number} n_\n */',
  // shell lines
  'ls *.txt && rm -rf build/* dist/**/*.js',
  'docker run \\\n  -e A_B=1 _image_ | grep -v "^#" > out_.txt',
  'echo \\`date\\` $(pwd) ~/x_y ~/z_ && a || b',
  // regular expressions
  '^\\s*(\\w+)\\s*=\\s*(.*)$',
  '\\(a*b*c\\) [^*]*x* \\d+\\.\\d* \\\\_ (?<=_)\\b',
  // file paths
  'C:\\new\\_x and C:\\temp\\*.log, \\\\server\\share_\\_a_',
  '/usr/_local_/a*b*c/__pycache__/~x~',
  // addresses
  'https://docs.example.org/_next/guide_?a=1&lt;b=_c_&copy;=2#*top*',
  '(https://en.example.org/wiki/Shebang_(Unix)) www.example.org/_a_ me_@x.org _me_@x.org',
  // tags
  '<field name="_id" pattern="\\*+_">_a_</field>\n</rules>',
  '&lt;b&gt; &amp;amp; R&D &#42; &nbsp; <br/> <!-- *a* --> <https://x.org/_a_>',
  // JSON
  '{\n  "_id": "a*b*c",\n  "re": "\\\\d_",\n  "list": ["*", "**k"]\n}',
  // mathematics
  '2*3*4 = 24, 2**3**4, a_1 * b_2, x_i^2 + y_{i*j}^*',
  '$$\\frac{a}{b}_c \\* \\sum_{i=1}^n x_i$$ and \\(a_b\\)',
  // sentences
  '1) first\n3) third',
  'costs 2*3*4 EUR, see *args, 5 * 3, a~b~c, [x](y_z) ![i](_u_) #1 | 2 |',
]
