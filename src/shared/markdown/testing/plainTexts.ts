/** What people put into prompts that isn't markdown, though it looks like it. */
export const PLAIN_TEXTS = [
  // YAML
  'steps:\n  - name: build\n    run: npm test\n  - name: "*.log"\n    run: |\n      rm -f *.log\n      ls -la __pycache__/',
  '- hosts: all\n  become: yes\n  tasks:\n    - name: Install\n      apt:\n        name: "{{item}}"\n        state: present\n      with_items:\n        - git\n        - curl\n\n    - name: Start\n      service: name=ssh state=started',
  'a: &base\n  b: 1\nc:\n  <<: *base\n  d: "x_*_y"\n# - old',
  // questions with their answers
  'Q1: Is it open?\n1. yes\n2. no\nQ2: Is it far?\n1. yes\n2. no',
  '1) Who wrote it?\n   a) Ann\n   b) Ben\n2) When?\n   a) 1990\n   b) 2000\n\nAnswers: 1b, 2a',
  // lists
  '1. Run it:\n\n   ```sh\n   npm run build -- --out=*_x_\n   ```\n\n   Then wait.\n2. Read dist/*.js\n10. Stop',
  '- a\n    - b\n        - c\n            code(*x)\n- d\n\n\n* e\n+ f',
  '3. third\n4. fourth\n1. first\n\n\n7. seventh',
  // tables
  '| Sign | Means |\n|:---|---:|\n| x\\|y | one of `a|b` |\n| a_b_c | 2*3*4 ^\\* |',
  '```markdown\n**Summary**: _x_\n| *a* | C:\\_b |\n|---|---|\n| 2*3*4 | \\*c |\n\n*End*\n```\n> ~~~\n> *a* | \\_b\n> -|-\n> *c*\n> \\_d\n> ~~~',
  'Name\tSize\tPath\nA_1\t2*3*4\tC:\\temp\\_new',
  // code with its own indentation
  '    def f(self, *a, **k):\n        """Adds _one_ * two"""\n        return a[0] ** 2 * k["_x_"]\n\n    f(*[1, 2])',
  '\tif (*p && **q) {\n\t\tx = a * b * c; // *really*\n\t}\n\treturn &p_;',
  'diff --git a/x_y b/x_y\n@@ -1,3 +1,3 @@\n- old * value\n+ new * value\n  same_line_',
  '#!/bin/sh\nfor f in *.txt; do\n  echo "$f" | sed \'s/\\*/_/g\' >> out_\ndone # * all',
  'Options\n***\n    **kwargs** or *args*\n___\n\t_a_',
  // code
  'def __init__(self, *args, **kwargs): self._x_ = args',
  'if __name__ == "__main__":\n    print(f"{a_b_c}")',
  'const f = <T,>(a: T[]) => a.map((_, i) => `x_\\n`)',
  "SELECT *, a.* FROM `t_a` WHERE x_1 <> '_' AND y * 2 > 3",
  "SELECT count(*) FROM a WHERE b LIKE 'T02\\_%' ESCAPE '\\' AND c ~* '\\(old\\)'",
  'Write \\* for a star, \\% in LaTeX, and find \\[(.*?)\\] in my notes.',
  'char *a, **b; /* both */ int c = *a * *b;',
  'int f(char *a,\n      char* b, int n) {\n  long *x = (long*)a;\n  char *s;/* of *all* */\n}',
  'only: ["**/a.txt", "**/b.txt", "c/**/d.txt"]\n"./a/*": "./b/*"\nstart = s.indexOf("/*"), end = s.indexOf("*/")',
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
  // patterns
  'Files (*.R *.Rnw *.Rd)\t*.R;*.Rnw;*.Rd',
  // sentences
  '1) first\n3) third',
  'costs 2*3*4 EUR, see *args, 5 * 3, a~b~c, [x](y_z) ![i](_u_) #1 | 2 |',
]
